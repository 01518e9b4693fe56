#pragma once

#include <algorithm>
#include <csignal>
#include <iostream>
#include <memory>
#include <mutex>
#include <optional>
#include <ranges>
#include <vector>

#include "base/os/file.h"
#include "base/redis/testkit/server.h"
#include "base/regex/regex.h"
#include "base/sql/testkit/server.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "bench/endurance/report.h"
#include "pkg/server/testkit/caller.h"
#include "pkg/server/testkit/installation.h"

namespace lumeris::endurance {

/// The servers under test: one on SQLite, or three that share a PostgreSQL, a Redis, their live messages and their
/// alert managers. They read the same files, which lie in the home of the first.
class Fleet {
 public:
  Fleet(bool isCluster, Report& report) : report(report) {
    for (int i = 0; i < (isCluster ? 3 : 1); ++i) {
      servers.push_back(std::make_unique<Server>());
    }
    if (isCluster) {
      database.emplace("postgres").Start(DatabaseOptions);
      redis.emplace();
    }
  }

  /// Call it, and all that ends or begins a server, from the main thread.
  void Start() {
    MUST(os::MakeDirectories(Boards()));
    for (const auto& server : servers) {
      server->Home.home.Write("conf/provisioning/dashboards/files.yaml",
                              text::Format("apiVersion: 1\nproviders: [{name: files, options: {path: %q}}]", Boards()));
      Start(*server);
    }
  }

  /// Each server is killed and started again; then the database is stopped and started.
  size_t Disasters() const { return database ? servers.size() + 1 : 0; }

  void Cause(size_t disaster) {
    if (disaster < servers.size()) {
      std::cout << "Server " << disaster << " is killed" << std::endl;
      Server& server = *servers[disaster];
      CheckUsage(disaster);
      Begin(disaster);
      server.Process->Signal(SIGKILL);
      server.Process->Wait();
      tasks::Sleep({}, Absence).Ignore();
      Start(server);
    } else {
      std::cout << "The database is restarted" << std::endl;
      Begin(std::nullopt);
      database->Stop();
      tasks::Sleep({}, Absence).Ignore();
      database->Start(DatabaseOptions);
      tasks::Sleep({}, Recovery).Ignore();
    }
    const std::lock_guard lock(mutex);
    outages.back().To = clock.Monotonic();
  }

  /// Whether there was an outage since then: of this server or what it needs, or, without `server`, of anything.
  bool WasOut(Instant since, std::optional<size_t> server = std::nullopt) const {
    const std::lock_guard lock(mutex);
    return std::ranges::any_of(outages, [&](const Outage& outage) {
      return outage.To >= since && (!server || !outage.Server || outage.Server == server);
    });
  }

  bool BeganOutage(Instant from, Instant to) const {
    const std::lock_guard lock(mutex);
    return std::ranges::any_of(outages, [&](const Outage& outage) { return outage.From >= from && outage.From <= to; });
  }

  /// Shows what the servers use, and remembers it from their second minute on.
  void Measure() {
    for (const auto& server : servers) {
      const Usage now = UsageOf(server->Process->ID());
      if (clock.Since(server->Started) >= 1min) {
        server->Usages.push_back(now);
      }
      std::cout << " " << now.Megabytes << " MiB, " << now.Threads << " threads;";
    }
    std::cout << std::endl;
  }

  void Stop() {
    for (size_t i = 0; i < servers.size(); ++i) {
      CheckUsage(i);
      servers[i]->Process->Signal(SIGTERM);
      if (const testkit::Outcome outcome = servers[i]->Process->Wait(); outcome.Status != 0) {
        report.Fault(text::Format("server %d ended with status %d:\n%s", i, outcome.Status, outcome.Output));
      }
      CountComplaints(i);
    }
  }

  size_t Size() const { return servers.size(); }
  /// Such as "127.0.0.1:3000". The numbers go round.
  const std::string& Address(size_t number) const { return servers[number % servers.size()]->Home.address; }
  testkit::Caller Caller(size_t number) const { return testkit::Caller("http://" + Address(number)); }

  /// The folder whose files become dashboards.
  std::string Boards() const { return servers.front()->Home.home / "boards"; }
  /// The folder of the tables that the test data source reads.
  std::string Tables() const { return servers.front()->Home.home / "public/testdata"; }

 private:
  static constexpr Duration Absence = 10s;
  /// After the return of the database.
  static constexpr Duration Recovery = 15s;

  struct Usage {
    int64_t Threads = 0;
    int64_t Megabytes = 0;
  };

  struct Server {
    testkit::Installation Home;
    const int GossipPort = testkit::FreePort();
    std::unique_ptr<testkit::Process> Process;
    Instant Started;
    std::vector<Usage> Usages;
  };

  /// A test server doesn't tidy up, and slows down in minutes.
  inline static const std::vector<std::string> DatabaseOptions{"-c", "autovacuum=on", "-c", "autovacuum_naptime=5s"};

  struct Outage {
    std::optional<size_t> Server;  ///< Without one it concerns all.
    Instant From;
    Instant To = Never;
  };

  static Usage UsageOf(int process) {
    const std::string status = MUST(os::ReadFile(text::Format("/proc/%d/status", process)));
    const auto read = [&](std::string_view name) {
      const std::string_view rest = text::Cut(status, name).After;
      return text::ParseInt(text::Fields(rest.substr(0, rest.find('\n'))).front()).Or(0);
    };
    return {.Threads = read("\nThreads:"), .Megabytes = read("\nVmRSS:") / 1024};
  }

  void Start(Server& server) {
    server.Process = std::make_unique<testkit::Process>(server.Home.Server(Settings(server)));
    const Instant start = clock.Monotonic();
    for (testkit::Caller caller("http://" + server.Home.address); !caller.Try("GET", "/api/health");) {
      if (clock.Since(start) > 1min) {
        errors::Fail("a server doesn't start");
      }
      tasks::Sleep({}, 50ms).Ignore();
    }
    server.Started = clock.Monotonic();
    server.Usages.clear();
  }

  std::vector<std::string> Settings(const Server& server) const {
    std::vector<std::string> settings{"cfg:server.static_root_path=" + servers.front()->Home.home / "public",
                                      "cfg:security.disable_brute_force_login_protection=true",
                                      "cfg:feature_toggles.enable=migrationLocking panelTitleSearch storage",
                                      "cfg:unified_alerting.alertmanager_config_poll_interval=10s",
                                      // Nobody reads the console, so a server that wrote there would come to a stop.
                                      "cfg:log.mode=file", "cfg:log.level=warn"};
    if (database) {
      std::vector<std::string> peers;
      for (const auto& peer : servers) {
        peers.push_back(text::Format("127.0.0.1:%d", peer->GossipPort));
      }
      settings.insert(settings.end(),
                      {"cfg:database.type=postgres", "cfg:database.host=" + database->Host(),
                       "cfg:database.user=" + sql::testkit::Administrator("postgres"), "cfg:database.name=postgres",
                       "cfg:database.ssl_mode=disable", "cfg:database.max_open_conn=80", "cfg:live.ha_engine=redis",
                       "cfg:live.ha_engine_address=" + redis->Address(),
                       text::Format("cfg:unified_alerting.ha_listen_address=127.0.0.1:%d", server.GossipPort),
                       "cfg:unified_alerting.ha_peers=" + text::Join(peers, ",")});
    }
    return settings;
  }

  void Begin(std::optional<size_t> server) {
    const std::lock_guard lock(mutex);
    outages.push_back({server, clock.Monotonic()});
  }

  /// Memory and threads go up and down with the work, so the least at the end counts against the most at the start.
  void CheckUsage(size_t number) {
    constexpr size_t Few = 6;
    const std::vector<Usage>& usages = servers[number]->Usages;
    if (usages.size() < 2 * Few) {
      return;
    }
    const auto check = [&](std::string_view what, int64_t Usage::* amount, int64_t tolerance) {
      const int64_t early = std::ranges::max(usages | std::views::take(Few), {}, amount).*amount;
      const int64_t late = std::ranges::min(usages | std::views::drop(usages.size() - Few), {}, amount).*amount;
      if (late > early * 9 / 8 + tolerance) {
        report.Fault(text::Format("server %d grew from %d to %d %s", number, early, late, what));
      }
    };
    check("MiB", &Usage::Megabytes, 16);
    check("threads", &Usage::Threads, 8);
  }

  /// What a server has logged, which often tells the reason of a fault.
  void CountComplaints(size_t number) {
    static const regex::Regex line = regex::Regex::MustCompile(R"re((logger=\S+ ).*?(level=\S+ msg=("[^"]*"|\S+)))re");
    for (const std::string& file : os::Glob(servers[number]->Home.home / "data/log", "*.log*")) {
      const std::string log = MUST(os::ReadFile(file));
      for (const std::string_view entry : text::SplitViews(log, "\n")) {
        if (const auto parts = line.Find(entry)) {
          report.Count(text::Format("server %d logs: %s%s", number, (*parts)[1], (*parts)[2]));
        }
      }
    }
  }

  Report& report;
  tasks::Clock& clock = tasks::Clock::System();
  std::optional<sql::testkit::Server> database;
  std::optional<redis::testkit::Server> redis;
  std::vector<std::unique_ptr<Server>> servers;

  mutable std::mutex mutex;
  std::vector<Outage> outages;
};

}  // namespace lumeris::endurance
