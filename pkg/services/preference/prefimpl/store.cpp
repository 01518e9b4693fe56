#include "pkg/services/preference/prefimpl/store.h"

#include <algorithm>

#include "base/text/strings.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/session/session.h"

namespace lumeris::preference {
namespace {

using brelko::builder::Fragment;
using db::DBSession;

constexpr std::string_view WeakestFirst = "user_id ASC, team_id ASC, id ASC";

Fragment OneRow(const GetPreferenceQuery& query) {
  return {"org_id=? AND user_id=? AND team_id=?", {query.OrgID, query.UserID, query.TeamID}};
}

Fragment RowsThatApply(const GetPreferenceWithDefaultsQuery& query) {
  Fragment condition;
  if (!query.Teams.empty()) {
    condition.Append(
        {text::Format("(org_id=? AND team_id IN (%s)) OR ", brelko::builder::Placeholders(query.Teams.size())),
         brelko::builder::Arguments(query.OrgID, query.Teams)});
  }
  condition.Append({"(org_id=? AND user_id=? AND team_id=0) OR (org_id=? AND team_id=0 AND user_id=0)",
                    {query.OrgID, query.UserID, query.OrgID}});
  return condition;
}

bool HaveOneOwner(const Preference& one, const Preference& other) {
  return one.UserID == other.UserID && one.TeamID == other.TeamID;
}

/// What the two stores have in common: two servers may each make a first row at the same moment, so of an
/// owner's rows only the last counts, and changes go to it.
class ListingStore : public Store {
 public:
  Result<Preference> Get(const Context& ctx, const GetPreferenceQuery& query) final {
    std::vector<Preference> rows = TRY(Select(ctx, OneRow(query)));
    if (rows.empty()) {
      return ErrPreferenceNotFound;
    }
    return std::move(rows.back());
  }

  Result<std::vector<Preference>> List(const Context& ctx, const GetPreferenceWithDefaultsQuery& query) final {
    std::vector<Preference> rows = TRY(Select(ctx, RowsThatApply(query)));
    const auto superseded = std::unique(rows.rbegin(), rows.rend(), HaveOneOwner);
    rows.erase(rows.begin(), superseded.base());
    return rows;
  }

 private:
  /// In the order `WeakestFirst`.
  virtual Result<std::vector<Preference>> Select(const Context& ctx, const Fragment& condition) = 0;
};

class SQLStore final : public ListingStore {
 public:
  explicit SQLStore(db::DB& db) : db(db) {}

  Result<int64_t> Insert(const Context& ctx, const Preference& preference) override {
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<int64_t> {
      Preference row = preference;
      TRY(session.Insert(row));
      return row.ID;
    });
  }

  Result<bool> Update(const Context& ctx, const Preference& preference) override {
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<bool> {
      return TRY(session.ID(preference.ID).Where("version=?", preference.Version - 1).AllCols().Update(preference)) > 0;
    });
  }

 private:
  Result<std::vector<Preference>> Select(const Context& ctx, const Fragment& condition) override {
    return db.FromSession(ctx, [&](DBSession& session) {
      return session.Where(condition.Text, condition.Args).OrderBy(WeakestFirst).Find<Preference>();
    });
  }

  db::DB& db;
};

class PlainStore final : public ListingStore {
 public:
  explicit PlainStore(db::DB& db) : session(db.GetPlainSession()) {}

  Result<int64_t> Insert(const Context& ctx, const Preference& row) override {
    sql::Value document;
    if (row.JSONData) {
      TRY(row.JSONData->ToValue(document));
    }
    return session.ExecWithReturningId(
        ctx,
        "INSERT INTO preferences (org_id, user_id, team_id, version, home_dashboard_id, timezone, week_start, theme, "
        "created, updated, json_data) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
        {row.OrgID, row.UserID, row.TeamID, row.Version, row.HomeDashboardID, row.Timezone, row.WeekStart, row.Theme,
         row.Created, row.Updated, document});
  }

  Result<bool> Update(const Context& ctx, const Preference& preference) override {
    constexpr std::string_view UpdateSQL =
        "UPDATE preferences SET org_id=:org_id, user_id=:user_id, team_id=:team_id, version=:version, "
        "home_dashboard_id=:home_dashboard_id, timezone=:timezone, week_start=:week_start, theme=:theme, "
        "created=:created, updated=:updated, json_data=:json_data "
        "WHERE id=:id AND version=:version-1";
    return TRY(session.NamedExec(ctx, UpdateSQL, preference)).RowsAffected > 0;
  }

 private:
  Result<std::vector<Preference>> Select(const Context& ctx, const Fragment& condition) override {
    // Rows that are older than the column week_start have NULL there, which the plain session refuses for a text.
    constexpr std::string_view SelectSQL =
        "SELECT id, org_id, user_id, team_id, version, home_dashboard_id, timezone, "
        "COALESCE(week_start, '') AS week_start, theme, created, updated, json_data "
        "FROM preferences WHERE %s ORDER BY %s";
    std::vector<Preference> rows;
    TRY(session.Select(ctx, rows, text::Format(SelectSQL, condition.Text, WeakestFirst), condition.Args));
    return rows;
  }

  const sqlstore::session::SessionDB& session;
};

}  // namespace

std::unique_ptr<Store> NewSQLStore(db::DB& db) {
  return std::make_unique<SQLStore>(db);
}

std::unique_ptr<Store> NewPlainStore(db::DB& db) {
  return std::make_unique<PlainStore>(db);
}

}  // namespace lumeris::preference
