#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>

#include "base/http/testkit/test_server.h"
#include "base/io/io.h"
#include "base/json/json.h"
#include "base/os/staged_file.h"
#include "base/text/strings.h"
#include "bench/endurance/fleet.h"
#include "bench/endurance/report.h"

namespace lumeris::endurance {

/// Alert rules of which some watch hosts whose load this class decides, and the webhook that is notified of them.
///
/// A host changes only after a notification of its last change. So a notification is good when it reports the last
/// change of at least one host. One without news was sent twice, and so was one that repeats an older state of a host,
/// as a server would send that had waited for the others and not looked at what they sent meanwhile. A change without
/// a notification is lost.
///
/// Rules that can't be evaluated resolve their alerts, so notifications may be repeated after an outage. One that
/// doesn't come is lost all the same.
class Alerts {
 public:
  Alerts(const Fleet& fleet, size_t rules, Report& report) : fleet(fleet), rules(rules), report(report) {
    for (size_t rule = 0; rule < Watching; ++rule) {
      for (const char* host : {"a", "b"}) {
        hosts[{rule, host}].Changed = clock.Monotonic();
      }
    }
  }

  void Prepare(testkit::Caller& admin) {
    for (size_t rule = 0; rule < Watching; ++rule) {
      WriteTable(rule);
    }
    Expect(admin.Post(
        "/api/v1/provisioning/contact-points",
        text::Format(R"({"uid":"counter","name":"Counter","type":"webhook","settings":{"url":%q}})", webhook.URL())));
    Expect(admin.Put("/api/v1/provisioning/policies", Policies("zephrin-default-email")));
    Expect(admin.Post("/api/folders", R"({"uid":"hosts","title":"Hosts"})"));
    for (size_t first = 0; first < rules; first += GroupSize) {
      std::string group;
      for (size_t rule = first; rule < std::min(first + GroupSize, rules); ++rule) {
        group += (group.empty() ? "" : ",") + Rule(rule);
      }
      Expect(admin.Post("/api/ruler/zephrin/api/v1/rules/Hosts",
                        text::Format(R"({"name":"Group %d","interval":"10s","rules":[%s]})", first, group)));
    }
  }

  /// Notification policies with the contact point `others` for all rules that watch no host.
  static std::string Policies(std::string_view others) {
    return text::Format(
        R"({"receiver":"zephrin-default-email","routes":[
             {"receiver":"Counter","object_matchers":[["watched","=","yes"]],"group_by":["alertname"],
              "group_wait":"1s","group_interval":"10s"},
             {"receiver":%q}]})",
        others);
  }

  /// Lets alerts fire and be resolved until `isOver`, and then waits for the last notifications.
  void Run(const std::atomic<bool>& isOver) {
    for (bool isWaiting = true; !isOver || isWaiting;) {
      tasks::Sleep({}, 1s).Ignore();
      isWaiting = false;
      for (auto& [name, host] : hosts) {
        const std::lock_guard lock(mutex);
        const Duration age = clock.Since(host.Changed);
        if (host.Fires != host.IsNotifiedAsFiring) {
          isWaiting = true;
          if (age > Patience && !fleet.WasOut(clock.Monotonic() - Patience)) {
            if (!host.Fires && fleet.BeganOutage(host.Notified, host.Notified + Passing)) {
              report.Count("ends that nobody tells, since the server that told of the beginning broke down");
            } else {
              report.Fault(text::Format("host %s of rule %d %s, and nobody is told", name.second, name.first,
                                        host.Fires ? "fires" : "has recovered"));
            }
            host.IsNotifiedAsFiring = host.Fires;
          }
        } else if (!isOver && age > Shortest + (name.first * 7 % 60) * 1s) {
          host.Fires = !host.Fires;
          host.Changed = clock.Monotonic();
          WriteTable(name.first);
        }
      }
    }
  }

 private:
  static constexpr size_t Watching = 40;
  static constexpr size_t GroupSize = 100;
  /// How long a host stays as it is.
  static constexpr Duration Shortest = 20s;
  /// After which a notification counts as lost.
  static constexpr Duration Patience = 3min;
  /// For so long an outage has consequences: a rule notices that its alerts are gone, and each server waits for others.
  static constexpr Duration Aftermath = 90s;
  /// How long a server takes to share what it has sent. If it breaks down before, the others notify again of an alert
  /// that still fires, but say nothing of one that was resolved meanwhile.
  static constexpr Duration Passing = 1s;

  struct Host {
    bool Fires = false;
    bool IsNotifiedAsFiring = false;
    Instant Notified;
    std::string NotifiedBy;  ///< The address of a server.
    Instant Changed;
  };

  static void Expect(const testkit::Answer& answer) {
    if (answer.Status >= 300) {
      errors::Fail("the preparation failed: %d %s", answer.Status, answer.Body);
    }
  }

  static std::string Rule(size_t number) {
    constexpr std::string_view Form =
        R"({"for":"0s","labels":{"watched":%q},"zephrin_alert":{"title":"rule-%d","condition":"C","data":[
             {"refId":"A","datasourceUid":"test","relativeTimeRange":{"from":600,"to":0},"model":%s},
             {"refId":"C","datasourceUid":"__expr__","model":{"type":"math","expression":"$%s > 50"}}%s]}})";
    if (number < Watching) {
      return text::Format(Form, "yes", number,
                          text::Format(R"({"scenarioId":"csv_file","csvFileName":"rule_%d.csv"})", number), "A", "");
    }
    return text::Format(Form, "no", number, R"({"scenarioId":"random_walk","startValue":0,"spread":0})", "B",
                        R"(,{"refId":"B","datasourceUid":"__expr__",)"
                        R"("model":{"type":"reduce","reducer":"last","expression":"A"}})");
  }

  void WriteTable(size_t rule) const {
    std::string table = "host,load\n";
    for (const char* host : {"a", "b"}) {
      table += text::Format("%s,%d\n", host, hosts.at({rule, host}).Fires ? 100 : 0);
    }
    MUST(os::ReplaceFile(text::Format("%s/rule_%d.csv", fleet.Tables(), rule), table));
  }

  void HandleNotification(const json::Value& notification) {
    const std::lock_guard lock(mutex);
    const Instant now = clock.Monotonic();
    const bool isExcused = fleet.WasOut(now - Aftermath);
    const std::string sender = notification["externalURL"].String();
    bool isNews = false;
    std::string sent = text::Concat(" by ", sender, ":");
    for (const json::Value& alert : notification["alerts"].Items()) {
      const json::Value& labels = alert["labels"];
      const bool fires = alert["status"].String() == "firing";
      sent += text::Format(" %s %s %s since %s", labels["alertname"].String(), labels["host"].String(),
                           alert["status"].String(), alert["startsAt"].String());
      const std::string name = labels["alertname"].String();
      const auto found = hosts.find({text::ParseInt(text::Cut(name, "-").After).Or(-1), labels["host"].String()});
      if (found == hosts.end()) {
        isNews = true;
        if (!isExcused) {
          report.Fault("an evaluation failed:" + sent);
        }
        continue;
      }
      Host& host = found->second;
      sent += text::Format(" (last told %v ago by %s);", now - host.Notified, host.NotifiedBy);
      if (host.IsNotifiedAsFiring != fires) {
        isNews = true;
        if (host.Fires != fires && !isExcused) {
          report.Fault("an old state is told again:" + sent);
        }
        host.IsNotifiedAsFiring = fires;
        host.Notified = host.Changed = now;
        host.NotifiedBy = sender;
      }
    }
    report.Count(text::Concat("notifications, ", notification["status"].String()));
    if (!isNews && isExcused) {
      report.Count("told again after an outage");
    } else if (!isNews) {
      report.Fault("told twice:" + sent);
    }
  }

  const Fleet& fleet;
  const size_t rules;
  Report& report;
  tasks::Clock& clock = tasks::Clock::System();

  std::mutex mutex;
  std::map<std::pair<size_t, std::string>, Host> hosts;  ///< By rule and name.
  const http::testkit::TestServer webhook{[this](http::ResponseWriter&, http::Request& request) {
    HandleNotification(MUST(json::Parse(MUST(io::ReadAll(*request.Body)))));
  }};
};

}  // namespace lumeris::endurance
