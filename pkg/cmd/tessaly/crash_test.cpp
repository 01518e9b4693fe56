// Many writers at once on the embedded database, and what is left of their work after a crash.

#include <atomic>
#include <csignal>
#include <set>

#include "base/sql/db.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/caller.h"
#include "pkg/server/testkit/installation.h"

namespace lumeris::tessaly {
namespace {

using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

constexpr size_t Writers = 64;
constexpr size_t Readers = 4;
constexpr int Races = 10;
constexpr int WritesBeforeTheCrash = 800;

std::string NameOfVersion(const json::Value& dashboard) {
  return text::Concat(dashboard["uid"].String(), " ", dashboard["version"].String());
}

constexpr const char* StoredVersions =
    "SELECT uid || ' ' || v.version FROM dashboard d JOIN dashboard_version v ON v.dashboard_id = d.id";

/// What the writers save in turn. "{writer}" and "{round}" stand for numbers.
const struct Kind {
  const char* Target;
  const char* Body;
  std::string (*NameOf)(const json::Value& answer);
  const char* StoredNames;
} Kinds[] = {
    {"/api/dashboards/db", R"({"dashboard":{"uid":"{writer}-{round}","title":"{writer}-{round}","tags":["a"]}})",
     NameOfVersion, StoredVersions},
    {"/api/dashboards/db", R"({"dashboard":{"uid":"{writer}-{round}","title":"{writer}-{round}","version":1}})",
     NameOfVersion, StoredVersions},
    // All writers create the first tag at about the same time. The second is used by one writer alone.
    {"/api/annotations", R"({"text":"deployed","tags":["round:{round}","writer {writer}:{round}"]})",
     [](const json::Value& answer) { return answer["id"].String(); }, "SELECT id FROM annotation"},
    {"/api/playlists",
     R"({"name":"Tour {round}","interval":"5m","items":[{"type":"dashboard_by_tag","value":"a","order":1}]})",
     [](const json::Value& answer) { return answer["uid"].String(); },
     "SELECT uid FROM playlist p JOIN playlist_item i ON i.playlist_id = p.id"},
    {"/api/short-urls", R"({"path":"d/{writer}-{round}?from={round}"})",
     [](const json::Value& answer) { return answer["uid"].String(); }, "SELECT uid FROM short_url"},
    {"/api/query-history", R"({"datasourceUid":"metrics","queries":[{"refId":"A","expr":"up > {round}"}]})",
     [](const json::Value& answer) { return answer["result"]["uid"].String(); }, "SELECT uid FROM query_history"},
};

class EmbeddedDatabase : public testing::Test, public testkit::Installation {
 protected:
  using Names = std::array<std::set<std::string>, std::size(Kinds)>;

  /// Calls `act` with each index in a task of its own.
  static void AtOnce(size_t count, const std::function<void(size_t)>& act) {
    tasks::Group group({}, tasks::Group::OnFailure::KeepGoing);
    for (size_t i = 0; i < count; ++i) {
      group.Start([&act, i](const Context&) -> Result<> {
        act(i);
        return {};
      });
    }
    EXPECT_OK(group.Wait());
  }

  /// Half of them are sessions of one editor, who gets his permissions on each dashboard only by saving it. The other
  /// half have API keys.
  std::vector<Caller> NewCallers(size_t count) const {
    Caller admin = Caller("http://" + address).WithBasicAuth("admin", "admin");
    const Answer edna = admin.Post("/api/admin/users", R"({"login":"edna","password":"secret"})");
    EXPECT_THAT(edna, Answered(200));
    EXPECT_THAT(admin.Patch("/api/org/users/" + edna.Json()["id"].String(), R"({"role":"Editor"})"), Answered(200));
    std::vector<Caller> callers;
    while (callers.size() < count) {
      callers.emplace_back("http://" + address);  // With connections of its own, which a copy would share.
    }
    AtOnce(count, [&](size_t i) {
      Caller& caller = callers[i];
      if (i % 2 == 0) {
        ASSERT_THAT(caller.LogIn("edna", "secret"), Answered(200));
        return;
      }
      const std::string key = text::Format(R"({"name":"%d","role":"Editor"})", i);
      const Answer made = caller.WithBasicAuth("admin", "admin").Post("/api/auth/keys", key);
      ASSERT_THAT(made, Answered(200));
      caller = caller.WithBearer(made.Json()["key"].String());
    });
    return callers;
  }

  std::unique_ptr<testkit::Process> server = Start(Server());
};

TEST_F(EmbeddedDatabase, OfSimultaneousSavesOfOneVersionExactlyOneWins) {
  std::vector<Caller> callers = NewCallers(Writers);
  ASSERT_THAT(callers[0].Post("/api/dashboards/db", R"({"dashboard":{"uid":"a","title":"A"}})"), Answered(200));
  for (int version = 1; version <= Races; ++version) {
    const std::string body = text::Format(R"({"dashboard":{"uid":"a","title":"A","version":%d}})", version);
    std::vector<int> statuses(Writers);
    AtOnce(Writers, [&](size_t i) { statuses[i] = callers[i].Post("/api/dashboards/db", body).Status; });
    EXPECT_EQ(std::ranges::count(statuses, 200), 1);
    EXPECT_EQ(std::ranges::count(statuses, 412), Writers - 1);
  }
  Stop(*server);
}

TEST_F(EmbeddedDatabase, AnEditorMayChangeANewDashboardAtOnceWhileHeMakesOthers) {
  std::vector<Caller> callers = NewCallers(20);
  AtOnce(callers.size() / 2, [&](size_t i) {
    Caller& session = callers[2 * i];
    for (int number = 0; number < 20; ++number) {
      for (const int version : {0, 1}) {
        const std::string body = text::Format(R"({"dashboard":{"uid":"%d-%d","title":"%d-%d","version":%d}})", i,
                                              number, i, number, version);
        EXPECT_THAT(session.Post("/api/dashboards/db", body), Answered(200)) << body;
      }
    }
  });
  Stop(*server);
}

TEST_F(EmbeddedDatabase, RefusesNoWriterAndKeepsAllAnsweredWritesThroughACrash) {
  std::vector<Caller> callers = NewCallers(Writers + Readers);
  std::atomic<bool> killed = false;
  std::atomic<int> written = 0;
  const auto crash = [&] {
    killed = true;
    server->Signal(SIGKILL);
  };
  /// Nothing once the server is gone.
  const auto ask = [&](Caller& caller, std::string_view method, std::string_view target, std::string body = {}) {
    Result<Answer> answer = caller.Try(method, target, std::move(body));
    if (!answer && killed) {
      return std::optional<Answer>();
    }
    return std::optional(MUST(std::move(answer)));
  };

  std::vector<Names> answered(Writers);
  const auto write = [&](size_t writer) {
    for (int round = 0;; ++round) {
      for (size_t kind = 0; kind < std::size(Kinds); ++kind) {
        const std::string body = text::ReplaceAll(
            text::ReplaceAll(Kinds[kind].Body, "{writer}", std::to_string(writer)), "{round}", std::to_string(round));
        const std::optional<Answer> answer = ask(callers[writer], "POST", Kinds[kind].Target, body);
        if (!answer) {
          return;
        }
        if (answer->Status != 200) {
          crash();
          FAIL() << body << ": " << testing::PrintToString(*answer);
        }
        answered[writer][kind].insert(Kinds[kind].NameOf(answer->Json()));
        if (++written == WritesBeforeTheCrash) {
          crash();
        }
      }
    }
  };
  const auto read = [&](size_t reader) {
    while (!killed) {
      for (const char* target : {"/api/search?tag=a", "/api/annotations?tags=round:1", "/api/annotations/tags",
                                 "/api/playlists", "/api/query-history", "/api/dashboards/uid/first"}) {
        if (const std::optional<Answer> answer = ask(callers[reader], "GET", target)) {
          EXPECT_THAT(*answer, Answered(200)) << target;
        }
      }
    }
  };
  ASSERT_THAT(callers[0].Post("/api/dashboards/db", R"({"dashboard":{"uid":"first","title":"First"}})"), Answered(200));
  AtOnce(Writers + Readers, [&](size_t i) { i < Writers ? write(i) : read(i); });
  ASSERT_TRUE(killed);
  const testkit::Outcome outcome = server->Wait();
  EXPECT_EQ(outcome.Status, 128 + SIGKILL);
  // Some failures are only logged, such as that of a new dashboard's permissions.
  EXPECT_THAT(text::Cut(outcome.Output, "HTTP Server Listen").After, testing::Not(testing::HasSubstr("level=error")));

  server = Start(Server());
  EXPECT_THAT(callers[0].Get("/api/dashboards/uid/first"), Answered(200));
  Stop(*server);

  const Context ctx;
  const auto database = MUST(sql::Open("sqlite3", home / "data/zephrin.db"));
  for (size_t kind = 0; kind < std::size(Kinds); ++kind) {
    std::set<std::string> stored;
    for (auto rows = MUST(database->Query(ctx, Kinds[kind].StoredNames)); MUST(rows.Next());) {
      stored.insert(rows[0].String());
    }
    for (const Names& names : answered) {
      EXPECT_TRUE(std::ranges::includes(stored, names[kind])) << Kinds[kind].Target;
    }
  }
  const auto count = [&](std::string_view rows) {
    return MUST(database->QueryValue(ctx, text::Concat("SELECT COUNT(*) FROM ", rows))).Int();
  };
  EXPECT_EQ(count("annotation a WHERE 2 <> (SELECT COUNT(*) FROM annotation_tag l JOIN tag t ON t.id = l.tag_id "
                  "WHERE l.annotation_id = a.id)"),
            0);
  EXPECT_EQ(
      count("dashboard d WHERE version <> (SELECT MAX(version) FROM dashboard_version WHERE dashboard_id = d.id)"), 0);
  EXPECT_EQ(MUST(database->QueryValue(ctx, "PRAGMA integrity_check")).Text(), "ok");
}

}  // namespace
}  // namespace lumeris::tessaly
