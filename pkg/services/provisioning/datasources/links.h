#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/services/correlations/correlations.h"
#include "pkg/services/provisioning/datasources/config.h"
#include "pkg/services/provisioning/datasources/datasources.h"
#include "pkg/services/provisioning/utils/passed_over.h"

namespace lumeris::provisioning::datasources {

/// The correlations that the files of one run list. They are made last, when every data source exists to which they may
/// lead. Until then they follow their targets, as stored correlations do: to a new uid, or away with a deleted one.
class Links {
 public:
  Links(const Services& services, log::Logger logger) : services(services), logger(std::move(logger)) {}

  /// Says that a data source has this uid from now on.
  void AddUID(int64_t orgID, const std::string& uid);

  /// Says that the data source of a uid has another one from now on, or was deleted if `newUID` is empty.
  void RemoveUID(int64_t orgID, const std::string& uid, const std::string& newUID);

  /// Reads the correlations of an entry, whose data source has this uid.
  Result<> Collect(const Configs& file, const UpsertDataSourceFromConfig& entry, const std::string& uid);

  /// Says that the whole file has been applied. Only now do its correlations count, in place of what earlier files list
  /// for the same data sources.
  void EndFile();

  /// Replaces the stored correlations of each data source for which the files list some.
  Result<> Apply(const Context& ctx, const std::vector<Configs>& files, utils::PassedOver& passedOver);

 private:
  /// All that a file says of the correlations of one data source.
  struct Outgoing {
    std::string SourceUID;
    std::string Name;
    std::vector<correlations::CreateCorrelationCommand> Commands;
    std::string Path;  ///< Of the file.
  };

  void FollowTargets(std::vector<correlations::CreateCorrelationCommand>& commands) const;
  Result<> ReplaceCorrelations(const Context& ctx, const Outgoing& outgoing) const;

  const Services services;
  const log::Logger logger;
  std::vector<Outgoing> ofFile;              ///< Of the file that is being applied.
  std::map<std::string, Outgoing> bySource;  ///< By the uids of the data sources.
  /// By organisation, the uids that later files have taken from data sources. Each leads to the new one, or to "" if
  /// the data source was deleted.
  std::map<std::pair<int64_t, std::string>, std::string> formerUIDs;
};

}  // namespace lumeris::provisioning::datasources
