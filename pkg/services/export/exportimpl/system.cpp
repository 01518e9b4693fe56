/*
 * Exports what an organisation keeps besides its dashboards and accounts: preferences, stars,
 * playlists, key-value entries, short URLs and live messages. The exporters share one pattern:
 * read the organisation's rows, turn them into files under system/, and hand these to the helper
 * with the time, user and comment that fit. Some add a request for each row, others gather rows
 * first. An error ends the exporter at once, and the requests added before it stand.
 */
#include <algorithm>

#include "pkg/services/export/exportimpl/exporters.h"
#include "pkg/services/playlist/playlist.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::exporting {
namespace {

struct PreferencesRow {
  int64_t UserID = 0;
  int64_t TeamID = 0;
  std::string Timezone;
  std::string Theme;
  std::string WeekStart;
  std::string JSONData;
  std::string HomeUID;
  Time Updated;
};
DESCRIBE(PreferencesRow, FIELD(UserID, .orm = "user_id"), FIELD(TeamID, .orm = "team_id"), FIELD(Timezone),
         FIELD(Theme), FIELD(WeekStart), FIELD(JSONData, .orm = "json_data"), FIELD(HomeUID, .orm = "uid"),
         FIELD(Updated));

// The form in which preferences are written. Theme, locale and timezone appear even when empty,
// the rest only when set.
struct Preferences {
  std::string Theme;
  std::string Locale;
  std::string Timezone;
  std::string WeekStart;
  std::string Home;
  json::Value Navbar;
  json::Value QueryHistory;
};
DESCRIBE(Preferences, FIELD(Theme, .json = "theme"), FIELD(Locale, .json = "locale"),
         FIELD(Timezone, .json = "timezone"), FIELD(WeekStart, .json = "week_start,omitempty"),
         FIELD(Home, .json = "home,omitempty"), FIELD(Navbar, .json = "navbar,omitempty"),
         FIELD(QueryHistory, .json = "queryHistory,omitempty"));

struct StarResult {
  int64_t UserID = 0;
  std::string UID;
};
DESCRIBE(StarResult, FIELD(UserID, .orm = "user_id"), FIELD(UID, .orm = "uid"));

struct KVResult {
  std::string Namespace;
  std::string Key;
  std::string Value;
  Time Updated;
};
DESCRIBE(KVResult, FIELD(Namespace), FIELD(Key), FIELD(Value), FIELD(Updated));

// Only the path goes into the URL's own file. The uid names that file, the creator and creation
// time go to the commit, and the last visit goes to a file shared by all URLs.
struct URLResult {
  std::string UID;
  std::string Path;
  int64_t CreatedBy = 0;
  int64_t CreatedAt = 0;
  int64_t LastSeenAt = 0;
};
DESCRIBE(URLResult, FIELD(UID, .json = "-", .orm = "uid"), FIELD(Path, .json = "path"), FIELD(CreatedBy, .json = "-"),
         FIELD(CreatedAt, .json = "-"), FIELD(LastSeenAt, .json = "-"));

struct MsgResult {
  std::string Channel;
  std::string Data;
  int64_t CreatedBy = 0;
  Time Created;
};
DESCRIBE(MsgResult, FIELD(Channel), FIELD(Data), FIELD(CreatedBy), FIELD(Created));

Preferences PreferencesOf(const PreferencesRow& row) {
  Preferences preferences{
      .Theme = row.Theme, .Timezone = row.Timezone, .WeekStart = row.WeekStart, .Home = row.HomeUID};
  // JSON that can't be parsed counts as empty, so the row is still exported with its columns and
  // an empty locale.
  const json::Value more = json::Unmarshal<json::Value>(row.JSONData).Or({});
  preferences.Locale = more["locale"].AsString().value_or("");
  preferences.Navbar = more["navbar"];
  preferences.QueryHistory = more["queryHistory"];
  return preferences;
}

// Shared by both loops of ExportSystemPreferences, so a user's file is named the same way with or
// without a stored row.
std::string PreferencesPath(const CommitHelper& helper, std::string_view login) {
  return helper.PathOf(text::Format("system/preferences/user/%s.json", OneElement(login)));
}

}  // namespace

Result<> ExportSystemPreferences(CommitHelper& helper, const Content& content, const ExportConfig&) {
  // A copy, because users are taken out as their rows turn up. Those left at the end have no
  // preferences of their own.
  std::map<int64_t, UserInfo> others = helper.Users();
  for (const PreferencesRow& row : TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
         return session.Table("preferences")
             .Select(
                 "preferences.user_id, preferences.team_id, preferences.timezone, preferences.theme, "
                 "preferences.week_start, preferences.json_data, preferences.updated, dashboard.uid")
             .Join("LEFT", "dashboard", "dashboard.id = preferences.home_dashboard_id")
             .Where("preferences.org_id = ?", helper.OrgID())
             .OrderBy("preferences.id")
             .Find<PreferencesRow>();
       }))) {
    std::string path = helper.PathOf("system/preferences/default.json");
    std::string comment = "Default preferences";
    // The team is tested first, and a row with neither team nor user holds the organisation's
    // defaults. Team 7 goes to team/7.json, whatever its user id.
    if (row.TeamID > 0) {
      path = helper.PathOf(text::Format("system/preferences/team/%d.json", row.TeamID));
      comment = text::Format("Team preferences: %d", row.TeamID);
    } else if (row.UserID != 0) {
      // Used when the id isn't among the organisation's users: 42 gives the login "__42__", so the
      // row is still exported.
      UserInfo user{.Login = text::Format("__%d__", row.UserID)};
      if (const auto member = others.extract(row.UserID)) {
        user = member.mapped();
      }
      // Service accounts get no preferences file, neither here nor in the loop below.
      if (user.IsServiceAccount) {
        continue;
      }
      path = PreferencesPath(helper, user.Login);
      comment = "User preferences: " + user.GetAuthor(helper.Now()).Name;
    }
    TRY(helper.Add({.Body = {{.Fpath = path, .Body = PrettyJSON(PreferencesOf(row))}},
                    .When = row.Updated,
                    .UserID = row.UserID,
                    .Comment = comment}));
  }
  // Users without a row still get a file, with the theme from their account and an empty locale
  // and timezone. The commit is dated by the account's last update.
  for (const auto& [id, member] : others) {
    if (!member.IsServiceAccount) {
      TRY(helper.Add({.Body = {{.Fpath = PreferencesPath(helper, member.Login),
                                .Body = PrettyJSON(Preferences{.Theme = member.Theme})}},
                      .When = member.Updated,
                      .Comment = "user preferences"}));
    }
  }
  return {};
}

Result<> ExportSystemStars(CommitHelper& helper, const Content& content, const ExportConfig&) {
  // Gathered by user first, so that each user gets one file with all stars. Stars on "a" and then
  // "b" become ["dashboard/a", "dashboard/b"], in the order in which they were given, as the rows
  // are sorted by id. The inner join drops stars whose dashboard no longer exists.
  std::map<int64_t, std::vector<std::string>> stars;
  for (const StarResult& star : TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
         return session.Table("star")
             .Select("star.user_id, dashboard.uid")
             .Join("INNER", "dashboard", "dashboard.id = star.dashboard_id")
             .Where("dashboard.org_id = ?", helper.OrgID())
             .OrderBy("star.id")
             .Find<StarResult>();
       }))) {
    stars[star.UserID].push_back("dashboard/" + star.UID);
  }
  for (const auto& [userID, dashboards] : stars) {
    // Stars of a user the helper doesn't know are kept under a made-up login, "__unknown_42" for
    // the id 42. The time is then whatever a new UserInfo starts with.
    UserInfo user{.Login = text::Format("__unknown_%d", userID)};
    if (const auto member = helper.Users().find(userID); member != helper.Users().end()) {
      user = member->second;
    }
    TRY(helper.Add({.Body = {{.Fpath = helper.PathOf(text::Format("system/stars/%s.json", OneElement(user.Login))),
                              .Body = PrettyJSON(dashboards)}},
                    .When = user.Updated,
                    .UserID = userID,
                    .Comment = "user preferences"}));
  }
  return {};
}

Result<> ExportSystemPlaylists(CommitHelper& helper, const Content& content, const ExportConfig&) {
  // One request for all playlists, unlike the exporters that add one for each row. At most 500000
  // are asked for.
  CommitRequest request{.Comment = "Export playlists"};
  for (const playlist::Playlist& list :
       TRY(content.Playlists.Search(helper.Ctx(), {.Limit = 500000, .OrgId = helper.OrgID()}))) {
    request.Body.push_back(
        {.Fpath = helper.PathOf(text::Format("system/playlists/%s-playlist.json", OneElement(list.UID))),
         .Body = PrettyJSON(list)});
  }
  return helper.Add(request);
}

Result<> ExportKVStore(CommitHelper& helper, const Content& content, const ExportConfig&) {
  // Entries with the organisation id 0 are exported along with each organisation's own. They are
  // sorted first, so where both have the same namespace and key, and so the same path, the
  // organisation's own value is added last and stays on top. Values are written as they are,
  // without being formatted as JSON.
  for (const KVResult& entry : TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
         return session.Table("kv_store")
             .Cols("namespace", "key", "value", "updated")
             .Where("org_id = ? OR org_id = 0", helper.OrgID())
             .Asc("org_id", "id")
             .Find<KVResult>();
       }))) {
    TRY(helper.Add({.Body = {{.Fpath = helper.PathOf(text::Format("system/kv_store/%s/%s", OneElement(entry.Namespace),
                                                                  ElementsOf(entry.Key))),
                              .Body = entry.Value}},
                    .When = entry.Updated,
                    .Comment = text::Format("Exporting: %s/%s", entry.Namespace, entry.Key)}));
  }
  return {};
}

Result<> ExportSystemShortURL(CommitHelper& helper, const Content& content, const ExportConfig&) {
  // Last visits are kept out of the URLs' own files and written together at the end, dated by the
  // latest. Visits at 100 and 250 give a file with both numbers and a commit time of 250.
  std::map<std::string, int64_t> lastSeen;
  int64_t latest = 0;
  for (const URLResult& url : TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
         return session.Table("short_url")
             .Cols("uid", "path", "created_by", "created_at", "last_seen_at")
             .Where("org_id = ?", helper.OrgID())
             .Asc("id")
             .Find<URLResult>();
       }))) {
    TRY(helper.Add({.Body = {{.Fpath = helper.PathOf(text::Format("system/short_url/uid/%s.json", OneElement(url.UID))),
                              .Body = PrettyJSON(url)}},
                    .When = Time::FromUnix(url.CreatedAt),
                    .UserID = url.CreatedBy,
                    .Comment = "short URL"}));
    // A zero means no visit is recorded, and such a URL is left out of the shared file.
    if (url.LastSeenAt > 0) {
      lastSeen[url.UID] = url.LastSeenAt;
      latest = std::max(latest, url.LastSeenAt);
    }
  }
  // Without any visits there is no file and no request for it.
  if (lastSeen.empty()) {
    return {};
  }
  return helper.Add(
      {.Body = {{.Fpath = helper.PathOf("system/short_url/last_seen_at.json"), .Body = PrettyJSON(lastSeen)}},
       .When = Time::FromUnix(latest),
       .Comment = "short URL"});
}

Result<> ExportLive(CommitHelper& helper, const Content& content, const ExportConfig&) {
  // Asked first, because the query below would fail on a schema without this table. Its absence is
  // no error.
  if (!TRY(HasTable(helper, content, "live_message"))) {
    return {};
  }
  for (const MsgResult& message : TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
         return session.Table("live_message")
             .Cols("channel", "data", "created_by", "created")
             .Where("org_id = ?", helper.OrgID())
             .Find<MsgResult>();
       }))) {
    // The data is written unchanged, and the channel gives the file's path, so a later message on
    // the same channel replaces the earlier one's file.
    TRY(helper.Add(
        {.Body = {{.Fpath = helper.PathOf(text::Format("system/live/message/%s.json", ElementsOf(message.Channel))),
                   .Body = message.Data}},
         .When = message.Created,
         .UserID = message.CreatedBy,
         .Comment = "Exporting: " + message.Channel}));
  }
  return {};
}

}  // namespace lumeris::exporting
