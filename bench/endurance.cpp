// Many people at once, for long: endurance sqlite|postgres [MINUTES]
//
// 64 clients sign in, read, save, search and query, while an administrator changes users, rights and data sources. With
// "postgres" two servers share one database, which is restarted in the middle. Ends with an error when an answer is a
// 5xx or never comes, when an answered save is lost, or when a server's memory or threads keep growing.

#include <atomic>
#include <iostream>
#include <map>

#include "base/os/file.h"
#include "base/regex/regex.h"
#include "base/sql/testkit/server.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/caller.h"
#include "pkg/server/testkit/installation.h"

namespace lumeris {
namespace {

using testkit::Answer;
using testkit::Caller;

constexpr size_t Clients = 64;
constexpr Duration LongestAnswer = 60s;
/// After the database is back.
constexpr Duration Recovery = 15s;
constexpr const char* Query =
    R"({"from":"now-1h","to":"now","queries":[{"refId":"A","datasource":{"uid":"test"},"scenarioId":"random_walk"}]})";

struct Usage {
  int64_t Threads = 0;
  int64_t Megabytes = 0;
};

Usage UsageOf(int process) {
  const std::string status = MUST(os::ReadFile(text::Format("/proc/%d/status", process)));
  const auto read = [&](std::string_view name) {
    const std::string_view rest = text::Cut(status, name).After;
    return text::ParseInt(text::Fields(rest.substr(0, rest.find('\n'))).front()).Or(0);
  };
  return {.Threads = read("\nThreads:"), .Megabytes = read("\nVmRSS:") / 1024};
}

class Endurance {
 public:
  Endurance(bool sharesDatabase, Duration length) : sharesDatabase(sharesDatabase), length(length) {}

  /// Answers the program's exit status.
  int Run() {
    Start();
    tasks::Group group({}, tasks::Group::OnFailure::KeepGoing);
    for (size_t i = 0; i < Clients; ++i) {
      group.Start([this, i](const Context&) { return Use(i), Result<>(); });
    }
    group.Start([this](const Context&) { return Administer(), Result<>(); });
    Watch();
    isOver = true;
    MUST(group.Wait());
    CheckSaves();
    for (const auto& [what, count] : answers) {
      std::cout << what << ": " << count << "\n";
    }
    for (const auto& server : servers) {
      testkit::Installation::Stop(*server);
    }
    std::cout << (faults == 0 ? "No faults.\n" : "FAULTS: " + std::to_string(faults) + "\n");
    return faults == 0 ? 0 : 1;
  }

 private:
  void Start() {
    std::vector<std::string> settings{"cfg:security.disable_brute_force_login_protection=true", "cfg:log.level=error",
                                      "cfg:log.filters=http.server:info"};
    if (sharesDatabase) {
      database.emplace("postgres").Start();
      settings.insert(settings.end(),
                      {"cfg:database.type=postgres", "cfg:database.host=" + database->Host(),
                       "cfg:database.user=" + sql::testkit::Administrator("postgres"), "cfg:database.name=postgres",
                       "cfg:database.ssl_mode=disable", "cfg:feature_toggles.enable=migrationLocking"});
    }
    for (int i = 0; i < (sharesDatabase ? 2 : 1); ++i) {
      const auto& home = homes.emplace_back(std::make_unique<testkit::Installation>());
      servers.push_back(testkit::Installation::Start(home->Server(settings)));
    }
    Caller admin = NewCaller(0).WithBasicAuth("admin", "admin");
    Expect(admin.Post("/api/datasources", R"({"uid":"test","name":"Test","type":"testdata","access":"proxy"})"));
    for (size_t i = 0; i < Clients; ++i) {
      Expect(admin.Post("/api/admin/users", text::Format(R"({"login":"user-%d","password":"secret"})", i)));
      Expect(admin.Patch(text::Format("/api/org/users/%d", i + 2), R"({"role":"Editor"})"));
    }
  }

  Caller NewCaller(size_t number) const { return Caller("http://" + homes[number % homes.size()]->address); }

  static void Expect(const Answer& answer) {
    if (answer.Status != 200) {
      errors::Fail("the preparation failed: %d %s", answer.Status, answer.Body);
    }
  }

  /// Nothing when the database was away meanwhile, or the fault has been reported.
  std::optional<Answer> Ask(Caller& caller, std::string_view method, std::string_view target, std::string body = {}) {
    const int before = outages;
    const Instant start = clock.Monotonic();
    Result<Answer> answer = caller.Try(method, target, std::move(body));
    const bool excused = before != outages || before % 2 == 1;
    static const regex::Regex number = regex::Regex::MustCompile("[0-9]+");
    const std::string what = text::Concat(method, " ", number.ReplaceAll(text::Cut(target, "?").Before, "N"));
    if (!excused && (!answer || answer->Status >= 500 || clock.Since(start) > LongestAnswer)) {
      Report(text::Format(
          "%s: %s", what,
          answer ? text::Format("%d %s", answer->Status, answer->Body) : std::string(answer.Err().Text())));
      return std::nullopt;
    }
    const std::lock_guard lock(mutex);
    ++answers[text::Format("%-32s %s", what, !answer ? "no answer" : text::ToString(answer->Status))];
    return answer ? std::optional(*std::move(answer)) : std::nullopt;
  }

  void Report(const std::string& fault) {
    constexpr int MostShown = 50;
    const std::lock_guard lock(mutex);
    if (++faults <= MostShown) {
      std::cout << "FAULT: " << fault << std::endl;
    }
  }

  void Use(size_t number) {
    Caller caller = NewCaller(number);
    const std::string own = text::Format("/api/dashboards/uid/own-%d", number);
    for (int round = 0; !isOver; ++round) {
      if (round % 50 == 0) {
        Ask(caller, "POST", "/login", text::Format(R"({"user":"user-%d","password":"secret"})", number));
      }
      const std::string model = text::Format(
          R"({"overwrite":true,"dashboard":{"uid":"own-%d","title":"Own %d","tags":["round"],"round":%d}})", number,
          number, round);
      const std::optional<Answer> saved = Ask(caller, "POST", "/api/dashboards/db", model);
      if (saved && saved->Status == 200) {
        savedVersions[number] = saved->Json()["version"].AsInt64().value_or(0);
      }
      Ask(caller, "GET", own);
      Ask(caller, "GET", "/api/search?query=own&limit=20");
      Ask(caller, "POST", "/api/ds/query", Query);
      Ask(caller, "POST", "/api/annotations", R"({"text":"deployed","tags":["endurance"]})");
      Ask(caller, "GET", "/api/annotations?tags=endurance&limit=10");
      Ask(caller, "GET", "/");
    }
  }

  void Administer() {
    Caller admin = NewCaller(0).WithBasicAuth("admin", "admin");
    for (int round = 0; !isOver; ++round) {
      const size_t user = round % Clients + 2;
      Ask(admin, "PATCH", text::Format("/api/org/users/%d", user), R"({"role":"Viewer"})");
      Ask(admin, "PUT", "/api/datasources/uid/test",
          text::Format(R"({"name":"Test","type":"testdata","access":"proxy","jsonData":{"round":%d}})", round));
      const auto team = Ask(admin, "POST", "/api/teams", text::Format(R"({"name":"Team %d"})", round));
      if (team && team->Status == 200) {
        const std::string path = "/api/teams/" + team->Json()["teamId"].String();
        Ask(admin, "POST", path + "/members", text::Format(R"({"userId":%d})", user));
        Ask(admin, "DELETE", path);
      }
      const auto guest = Ask(admin, "POST", "/api/admin/users", R"({"login":"guest","password":"secret"})");
      if (guest && guest->Status == 200) {
        Ask(admin, "DELETE", "/api/admin/users/" + guest->Json()["id"].String());
      }
      Ask(admin, "PATCH", text::Format("/api/org/users/%d", user), R"({"role":"Editor"})");
    }
  }

  /// Restarts the database half-way, and compares what the servers use with what they used after a minute.
  void Watch() {
    std::vector<Usage> early;
    const Instant start = clock.Monotonic();
    bool restarted = !sharesDatabase;
    while (clock.Since(start) < length) {
      tasks::Sleep({}, 10s).Ignore();
      std::cout << clock.Since(start) / 1s << " s:";
      std::vector<Usage> now;
      for (const auto& server : servers) {
        const Usage& usage = now.emplace_back(UsageOf(server->ID()));
        std::cout << " " << usage.Megabytes << " MiB, " << usage.Threads << " threads;";
      }
      std::cout << std::endl;
      if (early.empty() && clock.Since(start) >= 60s) {
        early = now;
      }
      late = now;
      if (!restarted && clock.Since(start) > length / 2) {
        restarted = true;
        ++outages;
        database->Stop();
        database->Start();
        tasks::Sleep({}, Recovery).Ignore();
        ++outages;
      }
    }
    for (size_t i = 0; i < early.size(); ++i) {
      if (late[i].Megabytes > early[i].Megabytes * 5 / 4 + 16 || late[i].Threads > early[i].Threads * 5 / 4 + 8) {
        Report(text::Format("server %d grew from %d MiB and %d threads to %d MiB and %d threads", i, early[i].Megabytes,
                            early[i].Threads, late[i].Megabytes, late[i].Threads));
      }
    }
  }

  void CheckSaves() {
    Caller admin = NewCaller(0).WithBasicAuth("admin", "admin");
    for (size_t number = 0; number < Clients; ++number) {
      const int64_t version = savedVersions[number];
      if (version == 0) {
        Report(text::Format("client %d has saved nothing", number));
        continue;
      }
      const Answer stored = admin.Get(text::Format("/api/dashboards/uid/own-%d", number));
      if (stored.Status != 200 || stored.Json()["dashboard"]["version"].AsInt64().value_or(0) < version) {
        Report(text::Format("version %d of dashboard own-%d was answered and is lost", version, number));
      }
    }
  }

  const bool sharesDatabase;
  const Duration length;
  tasks::Clock& clock = tasks::Clock::System();

  std::optional<sql::testkit::Server> database;
  std::vector<std::unique_ptr<testkit::Installation>> homes;
  std::vector<std::unique_ptr<testkit::Process>> servers;

  std::atomic<bool> isOver = false;
  std::atomic<int> outages = 0;  ///< Odd while the database is away.
  std::array<std::atomic<int64_t>, Clients> savedVersions{};
  std::vector<Usage> late;

  std::mutex mutex;
  std::map<std::string, int64_t> answers;
  int faults = 0;
};

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  using namespace lumeris;
  const std::string_view kind = count > 1 ? arguments[1] : "";
  if (kind != "sqlite" && kind != "postgres") {
    std::cerr << "usage: endurance sqlite|postgres [MINUTES]\n";
    return 2;
  }
  const int64_t minutes = count > 2 ? text::ParseInt(arguments[2]).Or(10) : 10;
  return Endurance(kind == "postgres", minutes * 1min).Run();
}
