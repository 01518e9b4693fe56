#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::queryhistory {

inline constexpr errors::Named ErrQueryNotFound{"query in query history not found"};
inline constexpr errors::Named ErrStarredQueryNotFound{"starred query not found"};
inline constexpr errors::Named ErrQueryAlreadyStarred{"query was already starred"};

// All times are Unix seconds.

/// A row of the table "query_history": what a user ran against a data source.
struct QueryHistory {
  int64_t ID = 0;
  std::string UID;
  std::string DatasourceUID;
  int64_t OrgID = 0;
  int64_t CreatedBy = 0;
  int64_t CreatedAt = 0;
  std::string Comment;
  simplejson::Json Queries;
};
RECORD(QueryHistory);

/// A row of the table "query_history_star".
struct QueryHistoryStar {
  int64_t ID = 0;
  std::string QueryUID;
  int64_t UserID = 0;
  int64_t OrgID = 0;
};
RECORD(QueryHistoryStar);

/// An entry as its user sees it.
struct QueryHistoryDTO {
  std::string UID;
  std::string DatasourceUID;
  int64_t CreatedBy = 0;
  int64_t CreatedAt = 0;
  std::string Comment;
  simplejson::Json Queries;
  bool Starred = false;
};
RECORD(QueryHistoryDTO);

struct QueryHistorySearchResult {
  int64_t TotalCount = 0;  ///< On all pages.
  std::vector<QueryHistoryDTO> QueryHistory;
  int64_t Page = 0;
  int64_t PerPage = 0;
};
RECORD(QueryHistorySearchResult);

/// What is empty or not positive takes its default.
struct SearchInQueryHistoryQuery {
  std::vector<std::string> DatasourceUIDs;  ///< Any of them; empty for all.
  std::string SearchString;                 ///< In the queries or the comment. "%" and "_" are wildcards.
  bool OnlyStarred = false;
  std::string Sort;   ///< "time-asc"; anything else is newest first.
  int64_t Page = 0;   ///< From 1.
  int64_t Limit = 0;  ///< Entries on a page: 100.
  int64_t From = 0;
  int64_t To = 0;  ///< Now.
};

struct CreateQueryInQueryHistoryCommand {
  std::string DatasourceUID;
  simplejson::Json Queries;
};
RECORD(CreateQueryInQueryHistoryCommand);

struct PatchQueryCommentInQueryHistoryCommand {
  std::string Comment;
};
RECORD(PatchQueryCommentInQueryHistoryCommand);

/// An entry that a browser has kept.
struct QueryToMigrate {
  std::string DatasourceUID;
  simplejson::Json Queries;
  int64_t CreatedAt = 0;
  std::string Comment;
  bool Starred = false;
};
RECORD(QueryToMigrate);

struct MigrateQueriesToQueryHistoryCommand {
  std::vector<QueryToMigrate> Queries;
};
RECORD(MigrateQueriesToQueryHistoryCommand);

struct MigratedQueries {
  int64_t TotalCount = 0;
  int64_t StarredCount = 0;
};

}  // namespace lumeris::queryhistory
