#pragma once

#include <cstdint>
#include <string_view>

#include "base/context/context.h"
#include "pkg/services/queryhistory/models.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::queryhistory {

class Cleaner {
 public:
  virtual ~Cleaner() = default;

  /// Deletes entries without a star that were made at or before that Unix time, and returns how many.
  virtual Result<int64_t> DeleteStaleQueriesInQueryHistory(const Context& ctx, int64_t olderThan) = 0;

  /// Deletes the oldest of what is beyond the limit, and returns how many: stars, or else entries without a star.
  virtual Result<int64_t> EnforceRowLimitInQueryHistory(const Context& ctx, int64_t limit, bool starred) = 0;
};

/// The queries that each user has run in an organisation, which nobody else sees. An entry that the user has not made
/// in the current organisation is `ErrQueryNotFound`. Safe to use from any thread.
class Service : public Cleaner {
 public:
  virtual Result<QueryHistoryDTO> CreateQueryInQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                            const CreateQueryInQueryHistoryCommand& command) = 0;

  virtual Result<QueryHistorySearchResult> SearchInQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                                const SearchInQueryHistoryQuery& query) = 0;

  /// Returns how many entries were deleted.
  virtual Result<int64_t> DeleteQueryFromQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                      std::string_view uid) = 0;

  virtual Result<QueryHistoryDTO> PatchQueryCommentInQueryHistory(
      const Context& ctx, const user::SignedInUser& user, std::string_view uid,
      const PatchQueryCommentInQueryHistoryCommand& command) = 0;

  /// `ErrQueryAlreadyStarred` the second time.
  virtual Result<QueryHistoryDTO> StarQueryInQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                          std::string_view uid) = 0;

  /// `ErrStarredQueryNotFound` without a star.
  virtual Result<QueryHistoryDTO> UnstarQueryInQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                            std::string_view uid) = 0;

  /// Takes over all entries or, after a failure, none.
  virtual Result<MigratedQueries> MigrateQueriesToQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                               const MigrateQueriesToQueryHistoryCommand& command) = 0;
};

}  // namespace lumeris::queryhistory
