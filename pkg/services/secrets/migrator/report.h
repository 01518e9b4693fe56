#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/secrets/migrator/sources.h"

namespace lumeris::secrets::migrator {

enum class Direction { ReEncrypt, RollBack };

const log::Logger& Logger();

/// Tells the log how the rewriting of one source goes, in the words that its form and the direction have.
class Report {
 public:
  Report(const Source& source, Direction direction);

  void Unreadable() const;
  /// An error that is no `StepError` counts as a failed update.
  void RowFailed(int64_t id, const Error& error) const;
  void Finished(bool succeeded) const;

  struct Wording;

 private:
  const Source& source;
  const Direction direction;
  const Wording& wording;
};

}  // namespace lumeris::secrets::migrator
