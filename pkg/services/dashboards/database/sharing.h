#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::sqlstore {
class DBSession;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::dashboards::database {

/// What hangs on the uid of a dashboard or folder and not on its row: the public configuration with its link, and the
/// comments.
class Sharing {
 public:
  explicit Sharing(const tasks::Clock& clock) : clock(clock) {}

  Result<> Delete(sqlstore::DBSession& session, int64_t orgID, const std::vector<std::string>& uids);

  /// Lets the configuration and comments follow a row to its new uid, in place of those that an earlier row has left.
  Result<> Move(sqlstore::DBSession& session, int64_t orgID, const std::string& from, const std::string& to);

 private:
  Result<> DeleteBut(sqlstore::DBSession& session, int64_t orgID, const std::vector<std::string>& uids,
                     const std::string& spared);
  Result<bool> HasComments(sqlstore::DBSession& session);

  const tasks::Clock& clock;
  std::atomic<bool> hasComments = false;
  std::atomic<int64_t> hadNoComments = 0;  ///< The Unix time at which their tables were last missing.
};

}  // namespace lumeris::dashboards::database
