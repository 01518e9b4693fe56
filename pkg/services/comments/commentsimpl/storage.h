#pragma once

#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/comments/models.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::comments {

struct GetFilter {
  uint64_t Limit = 0;
  int64_t BeforeID = 0;
};

/// The tables of comments. Knows objects by their names alone, and asks for no permission.
class Storage {
 public:
  Storage(db::DB& db, const tasks::Clock& clock) : db(db), clock(clock) {}

  Result<Comment> Create(const Context& ctx, int64_t orgID, std::string_view objectType, std::string_view objectID,
                         int64_t userID, std::string_view content);

  /// Newest first.
  Result<std::vector<Comment>> Get(const Context& ctx, int64_t orgID, std::string_view objectType,
                                   std::string_view objectID, const GetFilter& filter);

 private:
  db::DB& db;
  const tasks::Clock& clock;
};

}  // namespace lumeris::comments
