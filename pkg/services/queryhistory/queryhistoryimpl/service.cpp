/*
 * Keeps each user's past queries and stars in the tables query_history and query_history_star, and
 * clears out old rows. The calls made for a user look entries up by creator and organisation, so
 * someone else's entry gives the same answer as one that does not exist. Search and clean-up share
 * one join of the two tables, which differs only in being LEFT or INNER. Work that takes several
 * statements runs in one transaction, where TRY or a returned error ends the lambda early. The two
 * clean-up calls span all users and organisations and delete no entry that has a star.
 */
#include "pkg/services/queryhistory/queryhistoryimpl/service.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/paging.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/util/shortid.h"

namespace lumeris::queryhistory {
namespace {

using brelko::builder::Fragment;
using db::DBSession;

// The page size when a search gives no positive limit.
constexpr int64_t DefaultLimit = 100;
// Bounds the work of one clean-up call. Of 25,000 stale entries a call removes 10,000, and further
// calls have to take the rest.
constexpr int64_t MaxRowsToDelete = 10'000;
// Databases cap the bound parameters of a statement, so long lists are split into inserts of this
// size.
constexpr size_t RowsOfAnInsert = 50;

/// Only who has made an entry can star it, and by user the join has an index.
constexpr std::string_view FromEntriesWithStars =
    " FROM query_history %s JOIN query_history_star ON query_history_star.query_uid = query_history.uid"
    " AND query_history_star.user_id = query_history.created_by";

/// MySQL deletes from a table that it also reads only through a derived table.
constexpr std::string_view DeleteSQL =
    "DELETE FROM %s WHERE id IN (SELECT id FROM (%s ORDER BY %s.id ASC LIMIT ?) AS q)";

// The braces fill the DTO by position, so their order must follow its fields. An entry does not
// know whether it has a star, so the caller has to find out.
QueryHistoryDTO DTOOf(const QueryHistory& entry, bool starred) {
  return {entry.UID, entry.DatasourceUID, entry.CreatedBy, entry.CreatedAt, entry.Comment, entry.Queries, starred};
}

// The UID is made here and not by the database, so a star can refer to an entry that is not yet
// inserted. The caller fills in the data source, time, comment and queries.
QueryHistory NewEntry(const user::SignedInUser& user) {
  return {.UID = util::GenerateShortUID(), .OrgID = user.OrgID, .CreatedBy = user.UserID};
}

// All three conditions must hold, so a wrong user, a wrong organisation and an unknown UID all end
// in `ErrQueryNotFound`. A failing statement returns its own error through TRY.
Result<QueryHistory> GetEntry(DBSession& session, const user::SignedInUser& user, std::string_view uid) {
  std::optional<QueryHistory> entry =
      TRY(session.Get<QueryHistory>("org_id = ? AND created_by = ? AND uid = ?", user.OrgID, user.UserID, uid));
  if (!entry) {
    return ErrQueryNotFound;
  }
  return std::move(*entry);
}

// Returns 0 without an error if there was no star. The organisation is not part of the condition,
// so callers must check the entry itself in the same transaction.
Result<int64_t> DeleteStar(DBSession& session, const user::SignedInUser& user, std::string_view uid) {
  return session.Where("user_id = ? AND query_uid = ?", user.UserID, uid).Delete(QueryHistoryStar{});
}

// Builds the FROM and WHERE that the page and the total of a search have in common. The arguments
// must stay in the order of the question marks.
Fragment FromMatching(const migrator::Dialect& dialect, const user::SignedInUser& user,
                      const SearchInQueryHistoryQuery& query, int64_t now) {
  // The column has 32 bits, and PostgreSQL compares it with nothing larger.
  const auto inColumn = [](int64_t time) { return std::clamp<int64_t>(time, 0, std::numeric_limits<int32_t>::max()); };
  // Percent signs in the search text keep working as wildcards: "f%t" becomes "%f%t%" and finds
  // "first".
  const std::string pattern = dialect.SearchPattern("%" + query.SearchString + "%");
  const std::string like = dialect.LikeStr();
  Fragment from{text::Format(FromEntriesWithStars, query.OnlyStarred ? "INNER" : "LEFT")};
  // Both time bounds are inclusive, and an end of 0 or less means now. A start of -62135596800
  // becomes 0, and one of 253402214400 becomes 2147483647.
  from.Append(
      {text::Format(" WHERE query_history.org_id = ? AND query_history.created_by = ?"
                    " AND query_history.created_at >= ? AND query_history.created_at <= ?"
                    " AND (query_history.queries %s ? OR query_history.comment %s ?)",
                    like, like),
       {user.OrgID, user.UserID, inColumn(query.From), inColumn(query.To > 0 ? query.To : now), pattern, pattern}});
  // An empty list means every data source. It must add no condition, as MySQL and PostgreSQL
  // reject "IN ()".
  if (!query.DatasourceUIDs.empty()) {
    from.Append({text::Format(" AND query_history.datasource_uid IN (%s)",
                              brelko::builder::Placeholders(query.DatasourceUIDs.size())),
                 brelko::builder::Arguments(query.DatasourceUIDs)});
  }
  return from;
}

// 120 rows go in as 0 to 49, 50 to 99 and 100 to 119; no rows means no statement. The first
// failure stops the loop, so the caller needs a transaction if earlier batches must not stay.
template <class Row>
Result<> InsertInBatches(DBSession& session, const std::vector<Row>& rows) {
  for (size_t start = 0; start < rows.size(); start += RowsOfAnInsert) {
    const size_t end = std::min(start + RowsOfAnInsert, rows.size());
    TRY(session.InsertMulti(std::vector<Row>(rows.data() + start, rows.data() + end)));
  }
  return {};
}

class QueryHistoryService final : public Service {
 public:
  QueryHistoryService(db::DB& db, const tasks::Clock& clock) : db(db), clock(clock) {}

  Result<QueryHistoryDTO> CreateQueryInQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                    const CreateQueryInQueryHistoryCommand& command) override {
    QueryHistory entry = NewEntry(user);
    entry.DatasourceUID = command.DatasourceUID;
    entry.CreatedAt = clock.Now().Unix();
    entry.Queries = command.Queries;
    TRY(db.WithDbSession(ctx, [&](DBSession& session) { return session.Insert(entry).Status(); }));
    // The UID is new, so there can be no star yet.
    return DTOOf(entry, false);
  }

  Result<QueryHistorySearchResult> SearchInQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                        const SearchInQueryHistoryQuery& query) override {
    const migrator::Dialect& dialect = db.GetDialect();
    const Fragment from = FromMatching(dialect, user, query, clock.Now().Unix());
    // Anything other than "time-asc" sorts the newest first.
    const std::string_view order = query.Sort == "time-asc" ? "ASC" : "DESC";
    // The page and size actually used go back to the caller: page 0 becomes 1, and limit 0 becomes
    // 100.
    QueryHistorySearchResult found{.Page = std::max<int64_t>(query.Page, 1),
                                   .PerPage = query.Limit > 0 ? query.Limit : DefaultLimit};
    // With the LEFT join an entry without a star has NULL in the star's columns, which the CASE
    // turns into a boolean of the dialect. This part has no question marks, so the arguments of
    // the shared part fit the whole statement.
    Fragment page{
        text::Format("SELECT query_history.uid, query_history.datasource_uid, query_history.created_by,"
                     " query_history.created_at AS created_at, query_history.comment, query_history.queries,"
                     " CASE WHEN query_history_star.query_uid IS NULL THEN %s ELSE %s END AS starred",
                     dialect.BooleanStr(false), dialect.BooleanStr(true))};
    page.Append(from);
    // The id decides between entries of the same second. Without it their order could change from
    // page to page, so that one shows up twice and another not at all.
    page.Text += text::Format(" ORDER BY query_history.created_at %s, query_history.id %s", order, order);
    page.Text += dialect.LimitOffset(found.PerPage, sqlstore::PageOffset(found.PerPage, found.Page));
    // The total counts the matches without LIMIT: with three matches and two per page, page 2
    // holds one row and the total is still 3.
    return db.FromReadTransaction(ctx, [&](DBSession& session) -> Result<QueryHistorySearchResult> {
      found.QueryHistory = TRY(session.SQL(page.Text, page.Args).Find<QueryHistoryDTO>());
      TRY(session.SQL("SELECT COUNT(*)" + from.Text, from.Args).Get(found.TotalCount));
      return found;
    });
  }

  Result<int64_t> DeleteQueryFromQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                              std::string_view uid) override {
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<int64_t> {
      if (const Result<int64_t> unstarred = DeleteStar(session, user, uid); !unstarred) {
        logger.FromContext(ctx).Error("Failed to unstar query while deleting it from query history", "query", uid,
                                      "user", user.UserID, "error", unstarred.Err());
      }
      const int64_t deleted =
          TRY(session.Where("org_id = ? AND created_by = ? AND uid = ?", user.OrgID, user.UserID, uid)
                  .Delete(QueryHistory{}));
      // The error also undoes the removal of the star. That matters when the same user asks from
      // another organisation, because DeleteStar does not look at the organisation and has by then
      // removed a star whose entry stays.
      if (deleted == 0) {
        return ErrQueryNotFound;
      }
      return deleted;
    });
  }

  Result<QueryHistoryDTO> PatchQueryCommentInQueryHistory(
      const Context& ctx, const user::SignedInUser& user, std::string_view uid,
      const PatchQueryCommentInQueryHistoryCommand& command) override {
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<QueryHistoryDTO> {
      QueryHistory entry = TRY(GetEntry(session, user, uid));
      entry.Comment = command.Comment;
      // Only the named column is written, so the other ones keep their values and an empty comment
      // is stored as well.
      TRY(session.ID(entry.ID).Cols("comment").Update(entry));
      // The result tells whether there is a star, which the entry's own row does not hold.
      const bool starred =
          TRY(session.Where("user_id = ? AND query_uid = ?", user.UserID, uid).Exist(QueryHistoryStar{}));
      return DTOOf(entry, starred);
    });
  }

  Result<QueryHistoryDTO> StarQueryInQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                  std::string_view uid) override {
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<QueryHistoryDTO> {
      const QueryHistory entry = TRY(GetEntry(session, user, uid));
      // The result is kept instead of going straight into TRY, so that a duplicate can be told
      // from other failures. The unique constraint decides, so two simultaneous calls cannot both
      // add the star, as they could if each looked first.
      const Result<> starred =
          session.Insert(QueryHistoryStar{.QueryUID = entry.UID, .UserID = user.UserID, .OrgID = user.OrgID}).Status();
      if (!starred && session.GetDialect().IsUniqueConstraintViolation(starred.Err())) {
        return ErrQueryAlreadyStarred;
      }
      TRY(starred);
      return DTOOf(entry, true);
    });
  }

  Result<QueryHistoryDTO> UnstarQueryInQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                    std::string_view uid) override {
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<QueryHistoryDTO> {
      // Looking for the entry first separates an unknown entry from one that merely has no star.
      const QueryHistory entry = TRY(GetEntry(session, user, uid));
      if (TRY(DeleteStar(session, user, uid)) == 0) {
        return ErrStarredQueryNotFound;
      }
      return DTOOf(entry, false);
    });
  }

  // Builds all rows before the transaction starts, which keeps it short. An empty command succeeds
  // with two zeros.
  Result<MigratedQueries> MigrateQueriesToQueryHistory(const Context& ctx, const user::SignedInUser& user,
                                                       const MigrateQueriesToQueryHistoryCommand& command) override {
    std::vector<QueryHistory> entries;
    std::vector<QueryHistoryStar> stars;
    for (const QueryToMigrate& query : command.Queries) {
      // The reference holds only until the next emplace_back, which may move the entries, so it
      // must not outlive this round.
      QueryHistory& entry = entries.emplace_back(NewEntry(user));
      entry.DatasourceUID = query.DatasourceUID;
      entry.CreatedAt = query.CreatedAt;
      entry.Comment = query.Comment;
      entry.Queries = query.Queries;
      if (query.Starred) {
        stars.push_back({.QueryUID = entry.UID, .UserID = user.UserID, .OrgID = user.OrgID});
      }
    }
    // Entries and stars share a transaction, so a failure in a late batch also takes back the
    // earlier ones.
    TRY_OR(db.WithTransactionalDbSession(ctx,
                                         [&](DBSession& session) -> Result<> {
                                           TRY(InsertInBatches(session, entries));
                                           return InsertInBatches(session, stars);
                                         }),
           errors::Format("failed to migrate query history: %w", error));
    return MigratedQueries{static_cast<int64_t>(entries.size()), static_cast<int64_t>(stars.size())};
  }

  Result<int64_t> DeleteStaleQueriesInQueryHistory(const Context& ctx, int64_t olderThan) override {
    return db.FromSession(ctx, [&](DBSession& session) {
      return DeleteEntries(session, {" AND query_history.created_at <= ?", {olderThan}}, MaxRowsToDelete);
    });
  }

  Result<int64_t> EnforceRowLimitInQueryHistory(const Context& ctx, int64_t limit, bool starred) override {
    const std::string_view table = starred ? "query_history_star" : "query_history";
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<int64_t> {
      // 25,000 rows with a limit of 10,000 are 15,000 too many, of which this call takes 10,000.
      // For entries the count includes those with a star, which are then spared, so fewer than the
      // excess may go.
      const int64_t excess = std::min(TRY(session.Table(table).Count()) - limit, MaxRowsToDelete);
      if (excess <= 0) {
        return 0;
      }
      if (!starred) {
        return DeleteEntries(session, {}, excess);
      }
      // The only question mark left is that of LIMIT. The entries themselves stay and merely lose
      // their star.
      const std::string oldest = text::Format(DeleteSQL, table, "SELECT id FROM query_history_star", table);
      return TRY(session.Exec(oldest, excess)).RowsAffected;
    });
  }

 private:
  /// The oldest without a star for which the condition holds.
  static Result<int64_t> DeleteEntries(DBSession& session, const Fragment& condition, int64_t limit) {
    // The LEFT join with IS NULL keeps just the entries for which no star was found. The condition
    // must start with AND, or be empty.
    const std::string select = text::Format("SELECT query_history.id%s WHERE query_history_star.query_uid IS NULL%s",
                                            text::Format(FromEntriesWithStars, "LEFT"), condition.Text);
    // The condition's arguments come before the limit because its question marks do. The lowest
    // ids go first, so age here means the order of insertion.
    return TRY(session.Exec(text::Format(DeleteSQL, "query_history", select, "query_history"), condition.Args, limit))
        .RowsAffected;
  }

  // Both are only referred to, so they must outlive the service.
  db::DB& db;
  const tasks::Clock& clock;
  const log::Logger logger = log::New("query-history");
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db, const tasks::Clock& clock) {
  return std::make_unique<QueryHistoryService>(db, clock);
}

}  // namespace lumeris::queryhistory
