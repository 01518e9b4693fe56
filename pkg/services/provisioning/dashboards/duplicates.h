#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/services/provisioning/dashboards/file_reader.h"

namespace lumeris::provisioning::dashboards {

/// Something that several files claim.
struct Duplicate {
  int64_t Sum = 0;
  std::set<std::string> InvolvedReaders;  ///< By name.
};

/// What the files of an organisation claim.
struct DuplicateEntries {
  std::map<DashboardIdentity, Duplicate> Titles;
  std::map<std::string, Duplicate> UIDs;
};

/// Keeps readers whose files claim one uid or title several times from overwriting each other's dashboards. The readers
/// outlive it.
class DuplicateValidator {
 public:
  DuplicateValidator(log::Logger logger, const std::vector<std::unique_ptr<FileReader>>& readers)
      : logger(std::move(logger)), readers(readers) {}

  /// Looks at what each reader has seen in its last walk. Until the next check, those who are involved in a duplicate
  /// may save nothing.
  void Validate() const;

 private:
  std::map<int64_t, DuplicateEntries> GetDuplicates() const;
  void LogWarnings(int64_t orgID, const DuplicateEntries& entries) const;

  const log::Logger logger;
  const std::vector<std::unique_ptr<FileReader>>& readers;
};

}  // namespace lumeris::provisioning::dashboards
