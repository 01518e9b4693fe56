#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"

namespace lumeris::preference {

struct NavLink {
  std::string ID;
  std::string Text;
  std::string Url;
  std::string Target;
};
RECORD(NavLink);

struct NavbarPreference {
  std::optional<std::vector<NavLink>> SavedItems;
};
RECORD(NavbarPreference);

struct QueryHistoryPreference {
  std::string HomeTab;
};
RECORD(QueryHistoryPreference);

/// The preferences that have no column of their own.
struct PreferenceJSONData {
  std::string Locale;
  NavbarPreference Navbar;
  QueryHistoryPreference QueryHistory;

  // It is stored as JSON: by the ORM through the first two, by plain sessions through the others. Reading an empty
  // column changes nothing.
  Result<std::optional<std::string>> ToDB() const;
  Result<> FromDB(std::string_view stored);
  Result<> ToValue(sql::Value& argument) const;
  Result<> Scan(const sql::Value& column);
};
RECORD(PreferenceJSONData);

/// A row of the table "preferences": a user's within one organisation, a team's, or with neither id the organisation's
/// own. What is empty or 0 is not set.
struct Preference {
  int64_t ID = 0;
  int64_t OrgID = 0;
  int64_t UserID = 0;
  int64_t TeamID = 0;
  int64_t Version = 0;
  int64_t HomeDashboardID = 0;
  std::string Timezone;
  std::string WeekStart;
  std::string Theme;
  Time Created;
  Time Updated;
  std::optional<PreferenceJSONData> JSONData;

  std::string TableName() const { return "preferences"; }
};
RECORD(Preference);

struct GetPreferenceQuery {
  int64_t OrgID = 0;
  int64_t UserID = 0;
  int64_t TeamID = 0;
};

struct GetPreferenceWithDefaultsQuery {
  std::vector<int64_t> Teams;
  int64_t OrgID = 0;
  int64_t UserID = 0;
};

struct SavePreferenceCommand {
  int64_t UserID = 0;
  int64_t OrgID = 0;
  int64_t TeamID = 0;
  int64_t HomeDashboardID = 0;
  /// How a request may name the dashboard; the service reads only the id.
  std::optional<std::string> HomeDashboardUID;
  std::string Timezone;
  std::string WeekStart;
  std::string Theme;
  std::string Locale;
  std::optional<NavbarPreference> Navbar;
  std::optional<QueryHistoryPreference> QueryHistory;
};
RECORD(SavePreferenceCommand);

/// What is absent stays as it is, and so does the home tab when the new one is empty.
struct PatchPreferenceCommand {
  int64_t UserID = 0;
  int64_t OrgID = 0;
  int64_t TeamID = 0;
  std::optional<int64_t> HomeDashboardID;
  /// How a request may name the dashboard; the service reads only the id.
  std::optional<std::string> HomeDashboardUID;
  std::optional<std::string> Timezone;
  std::optional<std::string> WeekStart;
  std::optional<std::string> Theme;
  std::optional<std::string> Locale;
  std::optional<NavbarPreference> Navbar;
  std::optional<QueryHistoryPreference> QueryHistory;
};
RECORD(PatchPreferenceCommand);

}  // namespace lumeris::preference
