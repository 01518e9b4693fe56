/*
 * Names the fields of the preference records for JSON and for the database, and turns
 * PreferenceJSONData into the text of its column and back. Both directions go through the same
 * field names, so renaming one here would leave documents already stored unread in that field.
 */
#include "pkg/services/preference/model.h"

#include "base/json/json.h"
#include "base/sql/value.h"
#include "pkg/components/simplejson/column.h"

namespace lumeris::preference {

// Empty texts are left out: a link with only the id "a" is stored as {"id":"a"}.
DESCRIBE(NavLink, FIELD(ID, .json = "id,omitempty"), FIELD(Text, .json = "text,omitempty"),
         FIELD(Url, .json = "url,omitempty"), FIELD(Target, .json = "target,omitempty"));

DESCRIBE(NavbarPreference, FIELD(SavedItems, .json = "savedItems"));

DESCRIBE(QueryHistoryPreference, FIELD(HomeTab, .json = "homeTab"));

DESCRIBE(PreferenceJSONData, FIELD(Locale, .json = "locale"), FIELD(Navbar, .json = "navbar"),
         FIELD(QueryHistory, .json = "queryHistory"));

// The database assigns ID on insert, so 0 marks a record that has no row yet.
DESCRIBE(Preference, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(OrgID, .orm = "org_id", .db = "org_id"),
         FIELD(UserID, .orm = "user_id", .db = "user_id"), FIELD(TeamID, .orm = "team_id", .db = "team_id"),
         FIELD(Version), FIELD(HomeDashboardID, .orm = "home_dashboard_id", .db = "home_dashboard_id"), FIELD(Timezone),
         FIELD(WeekStart, .db = "week_start"), FIELD(Theme), FIELD(Created), FIELD(Updated),
         FIELD(JSONData, .orm = "json_data", .db = "json_data"));

// The three ids are kept out of JSON, so a request body cannot choose whose row is written; the
// caller has to set them.
DESCRIBE(SavePreferenceCommand, FIELD(UserID, .json = "-"), FIELD(OrgID, .json = "-"), FIELD(TeamID, .json = "-"),
         FIELD(HomeDashboardID, .json = "homeDashboardId,omitempty"),
         FIELD(HomeDashboardUID, .json = "homeDashboardUID,omitempty"), FIELD(Timezone, .json = "timezone,omitempty"),
         FIELD(WeekStart, .json = "weekStart,omitempty"), FIELD(Theme, .json = "theme,omitempty"),
         FIELD(Locale, .json = "locale,omitempty"), FIELD(Navbar, .json = "navbar,omitempty"),
         FIELD(QueryHistory, .json = "queryHistory,omitempty"));

DESCRIBE(PatchPreferenceCommand, FIELD(UserID, .json = "-"), FIELD(OrgID, .json = "-"), FIELD(TeamID, .json = "-"),
         FIELD(HomeDashboardID, .json = "homeDashboardId,omitempty"),
         FIELD(HomeDashboardUID, .json = "homeDashboardUID,omitempty"), FIELD(Timezone, .json = "timezone,omitempty"),
         FIELD(WeekStart, .json = "weekStart,omitempty"), FIELD(Theme, .json = "theme,omitempty"),
         FIELD(Locale, .json = "locale,omitempty"), FIELD(Navbar, .json = "navbar,omitempty"),
         FIELD(QueryHistory, .json = "queryHistory,omitempty"));

Result<std::optional<std::string>> PreferenceJSONData::ToDB() const {
  return std::optional(TRY(json::Marshal(*this)));
}

// Text that is not complete JSON, such as "{", is a failure, and the row cannot be read.
Result<> PreferenceJSONData::FromDB(std::string_view stored) {
  if (stored.empty()) {
    return {};
  }
  return json::Unmarshal(stored, *this);
}

Result<> PreferenceJSONData::ToValue(sql::Value& argument) const {
  argument = TRY(json::Marshal(*this));
  return {};
}

// Takes text or bytes; a number such as 7 fails before anything is parsed.
Result<> PreferenceJSONData::Scan(const sql::Value& column) {
  return FromDB(TRY(simplejson::DocumentIn(column)));
}

}  // namespace lumeris::preference
