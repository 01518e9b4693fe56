// Many people at once, for long: endurance sqlite|postgres [MINUTES [CLIENTS [RULES]]]
//
// Clients sign in, read, save, search, query, subscribe and push, while 2,000 alert rules are evaluated every ten
// seconds, dashboards change on disk, and an administrator changes users, rights, data sources and contact points. With
// "postgres" three servers share one database and one Redis. Each is killed and started again, and the database is
// restarted.
//
// Ends with an error when an answer is a 5xx or never comes, when an answered save, an alert or a pushed metric is
// lost, when a notification comes twice, or when a server's memory or threads keep growing. Only what happens during an
// outage is excused.

#include "base/tasks/group.h"
#include "bench/endurance/administrator.h"
#include "bench/endurance/boards.h"
#include "bench/endurance/client.h"

namespace lumeris::endurance {
namespace {

struct Plan {
  bool IsCluster = false;
  Duration Length = 10min;
  size_t Clients = 64;
  size_t Rules = 2000;
};

void Prepare(const Fleet& fleet, const Plan& plan, Alerts& alerts) {
  testkit::Caller admin = fleet.Caller(0).WithBasicAuth("admin", "admin");
  const auto expect = [](const testkit::Answer& answer) {
    if (answer.Status != 200) {
      errors::Fail("the preparation failed: %d %s", answer.Status, answer.Body);
    }
  };
  expect(admin.Post("/api/datasources", R"({"uid":"test","name":"Test","type":"testdata","access":"proxy"})"));
  for (size_t i = 0; i < plan.Clients; ++i) {
    expect(admin.Post("/api/admin/users",
                      text::Format(R"({"login":%q,"password":%q})", Client::Login(i), Client::Password)));
    expect(admin.Patch(text::Format("/api/org/users/%d", i + 2), R"({"role":"Editor"})"));
  }
  alerts.Prepare(admin);
}

/// Returns the program's exit status.
int Run(const Plan& plan) {
  tasks::Clock& clock = tasks::Clock::System();
  Report report;
  Fleet fleet(plan.IsCluster, report);
  fleet.Start();
  Alerts alerts(fleet, plan.Rules, report);
  Prepare(fleet, plan, alerts);

  std::vector<std::unique_ptr<Client>> clients;
  for (size_t i = 0; i < plan.Clients; ++i) {
    clients.push_back(std::make_unique<Client>(fleet, i, report));
  }
  std::atomic<bool> isOver = false;
  tasks::Group group({}, tasks::Group::OnFailure::KeepGoing);
  for (const auto& client : clients) {
    group.Start([&](const Context&) { return client->Work(isOver), Result<>(); });
  }
  group.Start([&](const Context&) { return alerts.Run(isOver), Result<>(); });
  group.Start([&](const Context&) { return ChangeFiles(fleet, report, isOver), Result<>(); });
  group.Start([&](const Context&) { return Administer(fleet, plan.Clients, report, isOver), Result<>(); });

  const Instant start = clock.Monotonic();
  for (size_t disaster = 0; clock.Since(start) < plan.Length;) {
    tasks::Sleep({}, 10s).Ignore();
    std::cout << clock.Since(start) / 1s << " s:";
    fleet.Measure();
    const auto parts = static_cast<int64_t>(fleet.Disasters() + 1);
    if (disaster < fleet.Disasters() && clock.Since(start) > plan.Length * static_cast<int64_t>(disaster + 1) / parts) {
      fleet.Cause(disaster++);
    }
  }
  isOver = true;
  MUST(group.Wait());
  for (const auto& client : clients) {
    client->CheckSaves();
  }
  clients.clear();
  fleet.Stop();
  return report.Conclude();
}

}  // namespace
}  // namespace lumeris::endurance

int main(int count, char** arguments) {
  using namespace lumeris;
  const std::string_view kind = count > 1 ? arguments[1] : "";
  if (kind != "sqlite" && kind != "postgres") {
    std::cerr << "usage: endurance sqlite|postgres [MINUTES [CLIENTS [RULES]]]\n";
    return 2;
  }
  const auto number = [&](int index, int64_t usual) {
    return count > index ? text::ParseInt(arguments[index]).Or(usual) : usual;
  };
  return endurance::Run({.IsCluster = kind == "postgres",
                         .Length = number(2, 10) * 1min,
                         .Clients = static_cast<size_t>(number(3, 64)),
                         .Rules = static_cast<size_t>(number(4, 2000))});
}
