#include <algorithm>
#include <array>
#include <map>
#include <set>

#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/live/pipeline/testkit/data_folder.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/setting/cfg.h"

// Walks all routes of the whole server with every kind of caller. testdata/routes.txt says who gets in where.

namespace lumeris::wiring {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;

using Lines = std::vector<std::string>;

/// From the least to the greatest.
constexpr std::array<std::string_view, 7> Callers = {"stranger", "visitor", "user",        "viewer",
                                                     "editor",   "admin",   "server-admin"};

struct Row {
  /// "GET /api/teams/:teamId". The method "*" is every one.
  std::string Name() const { return text::Concat(Method, " ", Pattern); }

  std::string Method;
  std::string Pattern;
  std::string LeastCaller;
  std::map<std::string, std::string> Marks;
};

std::vector<Row> ReadTable(bool hasAccessControl) {
  std::vector<Row> rows;
  for (const std::string& line : text::Split(MUST(os::ReadFile("pkg/server/wiring/testdata/routes.txt")), "\n")) {
    if (line.empty() || line.starts_with("#")) {
      continue;
    }
    const Lines fields = text::Fields(line);
    Row row{fields.at(0) == "ANY" ? "*" : fields.at(0), fields.at(1), fields.at(hasAccessControl ? 2 : 3), {}};
    for (size_t i = 4; i < fields.size(); ++i) {
      const auto [mark, value, _] = text::Cut(fields[i], "=");
      row.Marks[std::string(mark)] = value;
    }
    rows.push_back(std::move(row));
  }
  return rows;
}

bool GetsIn(std::string_view caller, const Row& row) {
  if (row.LeastCaller == "nobody") {
    return false;
  }
  if (row.LeastCaller == "signed-out") {
    return caller == "stranger" || caller == "visitor";
  }
  if (caller == "visitor" && row.LeastCaller == "viewer") {
    return true;
  }
  const std::string_view least = row.LeastCaller == "member" ? "viewer" : std::string_view(row.LeastCaller);
  return std::ranges::find(Callers, caller) >= std::ranges::find(Callers, least);
}

/// The settings of a server that has every optional route, except those that come with `without`.
std::string Settings(bool hasAccessControl, std::string_view without = "") {
  static const pipeline::testkit::DataFolder data;
  std::string settings =
      text::Format("app_mode = development\n[paths]\ndata = %s\n[rbac]\nenabled = %t\n", data.Path(), hasAccessControl);
  const auto add = [&](std::string_view section, std::string_view key, std::string_view mark) {
    settings += text::Format("[%s]\n%s = %t\n", section, key, mark != without);
  };
  add("plugins", "plugin_admin_enabled", "plugin_admin_enabled");
  add("query_history", "enabled", "query_history");
  for (const std::string_view toggle :
       {"dashboardPreviewsAdmin", "dashboardsFromStorage", "export", "live-pipeline", "panelTitleSearch",
        "publicDashboards", "showFeatureFlagsInUI", "storage", "swaggerUi"}) {
    add("feature_toggles", toggle, toggle);
  }
  return settings;
}

std::set<std::string> RoutesOf(Console& console) {
  std::set<std::string> names;
  console.Services().RouteRegister->ForEach([&](std::string_view method, std::string_view pattern, web::Handlers&) {
    names.insert(text::Concat(method, " ", pattern));
  });
  return names;
}

class RouteGuardsTest : public ::testing::TestWithParam<bool> {
 protected:
  RouteGuardsTest() {
    MUST(console.Services().RoleRegistry->RegisterFixedRoles({}));
    console.Services().RouteRegister->ForEach(
        [](std::string_view method, std::string_view pattern, web::Handlers& chain) {
          chain.insert(chain.end() - 1, AnswerInPlaceOfHandler(text::Concat(method, " ", pattern)));
        });
    FillMainOrg();
  }

  /// A middleware behind the guards that answers with the route's name, unless the request asks for the real handler.
  static web::Middleware AnswerInPlaceOfHandler(const std::string& route) {
    return [route](http::Handler handler) -> http::Handler {
      return [route, handler = std::move(handler)](http::ResponseWriter& writer, http::Request& request) {
        if (!request.Header.Get("For-Real").empty()) {
          handler(writer, request);
          return;
        }
        writer.Header().Set("Reached", route);
        writer.WriteHeader(http::StatusNoContent);
      };
    };
  }

  Caller ForReal(const Account& account) { return console.As(account).With("For-Real", "yes"); }

  /// One of everything, with the id and uid 1 where that can be had. All names have "Covert" in them.
  void FillMainOrg() {
    const std::string member = std::to_string(console.NewUser("Covert").ID);
    samples["/users/:id"] = samples["/users/:userId"] = samples["/users/:userID"] = member;

    Caller admin = ForReal(console.Admin());
    EXPECT_THAT(admin.Put("/api/org/address", R"({"address1":"Covert street"})"), Answered(200));
    const auto make = [&](std::string_view target, std::string body) {
      const Answer made = admin.Post(target, std::move(body));
      EXPECT_THAT(made.Status, testing::AnyOf(200, 201)) << target << testing::PrintToString(made);
      return made.Json();
    };
    make("/api/dashboards/db", R"({"dashboard":{"title":"Covert sales","uid":"1","tags":["Covert"]}})");
    make("/api/folders", R"({"title":"Covert folder","uid":"2"})");
    make("/api/teams", R"({"name":"Covert team"})");
    make("/api/datasources", R"({"name":"Covert","uid":"1","type":"testdata","access":"proxy"})");
    make("/api/library-elements", R"({"name":"Covert element","uid":"1","kind":1,"model":{"type":"text"}})");
    make("/api/annotations", R"({"dashboardUID":"1","text":"Covert note"})");
    make("/api/datasources/uid/1/correlations", R"({"targetUID":"1","label":"Covert link"})");
    make("/api/auth/keys", R"({"name":"Covert key","role":"Viewer"})");
    samples["/snapshots/:key"] =
        *make("/api/snapshots", R"({"name":"Covert snapshot","dashboard":{"title":"Covert"}})")["key"].AsString();
    samples["/playlists/:uid"] = *make("/api/playlists", R"({"name":"Covert list","interval":"5m"})")["uid"].AsString();
    samples["/serviceaccounts/:serviceAccountId"] =
        make("/api/serviceaccounts", R"({"name":"Covert account"})")["id"].NumberText();
    sqlstore::testkit::InsertRow(
        dynamic_cast<sqlstore::SQLStore&>(*console.Services().SQLStore), "alert",
        {{"id", 1}, {"org_id", 1}, {"dashboard_id", 1}, {"panel_id", 1}, {"name", "Covert alert"}, {"settings", "{}"}});
  }

  std::string SampleOf(const Row& row) const {
    std::string path = row.Pattern;
    for (const auto& [part, value] : samples) {
      const std::string_view prefix = std::string_view(part).substr(0, part.find(':'));
      path = text::ReplaceAll(path, part, text::Concat(prefix, value));
    }
    Lines segments = text::Split(path, "/");
    for (std::string& segment : segments) {
      if (segment.starts_with(":")) {
        segment = "1";
      }
    }
    return text::ReplaceAll(text::Join(segments, "/"), "*", "x");
  }

  Answer Ask(Caller& caller, const Row& row, std::string body = "") const {
    caller.Watch = {};  // Most answers don't come from the handlers.
    return caller.Do(row.Method == "*" ? "POST" : row.Method, SampleOf(row), std::move(body));
  }

  Console console{Settings(GetParam())};
  setting::Cfg& cfg = *console.Services().Cfg;
  const std::vector<Row> table = ReadTable(GetParam());
  const std::set<std::string> routes = RoutesOf(console);

  /// What stands for a part of a pattern where 1 won't do.
  std::map<std::string, std::string> samples{{"/switch-org/:id", "0"},
                                             {"/folders/:uid", "2"},
                                             {"/folders/:resourceID", "2"},
                                             {"/folders/id/:id", "2"},
                                             {"/datasources/name/:name", "Covert"},
                                             {"/datasources/id/:name", "Covert"},
                                             {"/builtInRoles/:builtInRole", "Viewer"}};
};

INSTANTIATE_TEST_SUITE_P(, RouteGuardsTest, ::testing::Bool(),
                         [](const auto& info) { return info.param ? "WithAccessControl" : "Without"; });

TEST_P(RouteGuardsTest, LetInTheLeastCallerAndNobodyBelow) {
  std::set<std::string> unknown = routes;
  std::map<std::string_view, Caller> callers{{"stranger", console.Stranger()},
                                             {"visitor", console.Stranger()},
                                             {"user", console.As(console.NewUser("ursula", ""))},
                                             {"viewer", console.As(console.NewUser("vera", "Viewer"))},
                                             {"editor", console.As(console.NewUser("edna", "Editor"))},
                                             {"admin", console.As(console.NewUser("adam", "Admin"))}};
  const Account root = console.NewUser("ruth", "Viewer");
  MUST(console.Services().SQLStore->UpdateUserPermissions(root.ID, true));
  callers.emplace("server-admin", console.As(root));

  for (const Row& row : table) {
    SCOPED_TRACE(row.Name());
    if (unknown.erase(row.Name()) == 0) {
      EXPECT_EQ(row.LeastCaller, "nobody") << "is missing";
      continue;
    }

    for (auto& [name, caller] : callers) {
      if (name == "server-admin" && (row.LeastCaller == "editor" || row.LeastCaller == "admin")) {
        continue;  // Some of these routes let a Viewer in who administers the server, others don't.
      }
      cfg.AnonymousEnabled = name == "visitor";
      const Answer answer = Ask(caller, row);
      if (GetsIn(name, row)) {
        EXPECT_EQ(answer.Header.Get("Reached"), row.Name()) << name << ": " << testing::PrintToString(answer);
        continue;
      }
      EXPECT_EQ(answer.Header.Get("Reached"), "") << name;
      if (row.LeastCaller == "nobody") {
        EXPECT_THAT(answer, Answered(404)) << name;
      } else if (row.Pattern.starts_with("/api")) {
        const bool isSignedIn = name != "stranger" && name != "visitor";
        EXPECT_THAT(answer.Status, testing::AnyOf(403, isSignedIn ? 404 : 401)) << name;
      } else {
        EXPECT_THAT(answer.Header.Get("Location"), testing::AnyOf("/", "/login")) << name;
      }
    }
  }
  EXPECT_THAT(unknown, IsEmpty()) << "routes that testdata/routes.txt doesn't have";
}

TEST_P(RouteGuardsTest, RefuseWhatIsBeyondTheQuota) {
  cfg.Quota = {.Enabled = true};
  Caller admin = console.As(console.Admin());
  for (const Row& row : table) {
    if (!routes.contains(row.Name()) || !GetsIn("server-admin", row)) {
      continue;
    }
    SCOPED_TRACE(row.Name());
    const Answer answer = Ask(admin, row);
    if (const auto quota = row.Marks.find("quota"); quota != row.Marks.end()) {
      EXPECT_EQ(answer.Status, 403);
      EXPECT_THAT(answer.Body, HasSubstr(quota->second + " Quota reached"));
    } else {
      EXPECT_EQ(answer.Header.Get("Reached"), row.Name()) << testing::PrintToString(answer);
    }
  }
}

/// The rows of the main organisation, and all rows of the tables that know no organisations.
struct Contents {
  explicit Contents(const Console& console) {
    const auto read = [&](std::string_view query) {
      return MUST(console.Services().SQLStore->NewSession({}).QuerySliceString(query));
    };
    for (const Lines& table : read(R"(
        SELECT t.name, CASE t.name WHEN 'org' THEN 'id' ELSE coalesce(c.name, '') END
        FROM sqlite_master t LEFT JOIN pragma_table_info(t.name) c ON c.name = 'org_id'
        WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite%')")) {
      const std::string condition = table[1].empty() ? "" : text::Format(" WHERE %s = 1", table[1]);
      for (const Lines& row : read(text::Format("SELECT * FROM `%s`%s", table[0], condition))) {
        (table[1].empty() ? Others : OfMainOrg).insert(text::Concat(table[0], ": ", text::Join(row, "|")));
      }
    }
  }

  std::set<std::string> OfMainOrg;
  std::set<std::string> Others;
};

TEST_P(RouteGuardsTest, ShowAndChangeNothingOfAnotherOrganisation) {
  const Account stranger = console.NewUser("otto", "Admin", console.NewOrg("Other"));
  // Whatever a route reads from its body is in here, and leads into the main organisation.
  const std::string body = R"({
    "id":1, "uid":"1", "orgId":1, "userId":1, "teamId":1, "folderId":2, "folderUid":"2", "dashboardId":1, "panelId":1,
    "dashboardUid":"1", "dashboardUIDs":["1"], "homeDashboardId":1, "homeDashboardUID":"1", "targetUID":"1",
    "name":"Stolen", "title":"Stolen", "text":"Stolen", "what":"Stolen", "comment":"Stolen", "label":"Stolen",
    "login":"stolen", "email":"stolen@example.org", "loginOrEmail":"admin", "role":"Viewer", "permission":"Admin",
    "type":"prometheus", "access":"proxy", "url":"http://127.0.0.1:1/", "kind":1, "version":1, "overwrite":true,
    "model":{"type":"text","title":"Stolen"}, "dashboard":{"id":1,"uid":"1","title":"Stolen"}, "interval":"5m",
    "path":"d/1", "objectType":1, "objectId":"1", "content":"Stolen", "isEnabled":true, "datasourceUid":"1",
    "from":"now-1h", "to":"now", "queries":[{"refId":"A","datasource":{"uid":"1"},"datasourceId":1}]})";

  const Contents before(console);
  for (const Row& row : table) {
    // What is open to everybody shows nothing of an organisation, or asks for a secret key.
    if (!routes.contains(row.Name()) || row.LeastCaller == "stranger" || row.LeastCaller == "signed-out") {
      continue;
    }
    SCOPED_TRACE(row.Name());
    Caller caller = ForReal(stranger);
    EXPECT_THAT(Ask(caller, row, row.Method == "GET" ? "" : body).Body, Not(HasSubstr("Covert")));
  }
  const Contents after(console);
  EXPECT_EQ(after.OfMainOrg, before.OfMainOrg);
  Lines lost;
  std::ranges::set_difference(before.Others, after.Others, std::back_inserter(lost));
  EXPECT_THAT(lost, IsEmpty());
}

TEST(RouteTable, HasOptionalRoutesOnlyWithTheirSetting) {
  const std::vector<Row> table = ReadTable(true);
  std::set<std::string> settings;
  for (const Row& row : table) {
    if (row.Marks.contains("if")) {
      settings.insert(row.Marks.at("if"));
    }
  }
  for (const std::string& missing : settings) {
    Console console(Settings(true, missing));
    const std::set<std::string> routes = RoutesOf(console);
    for (const Row& row : table) {
      const auto condition = row.Marks.find("if");
      EXPECT_EQ(routes.contains(row.Name()), condition == row.Marks.end() || condition->second != missing)
          << row.Name() << " without " << missing;
    }
  }
}

}  // namespace
}  // namespace lumeris::wiring
