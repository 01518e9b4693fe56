/*
 * Plays one user who saves, stores, pushes and reads in rounds, and keeps the last version and
 * round that a server confirmed. Each round signs in when due, then saves the dashboard, stores
 * the file and pushes a metric before the plain reads. CheckSaves compares the confirmed values
 * with what the servers return, using the sessions that Work has opened. Both use the same
 * visitors and unguarded fields, so they must not overlap.
 */
#pragma once

#include <atomic>

#include "bench/endurance/subscriber.h"
#include "bench/endurance/visitor.h"

namespace lumeris::endurance {

/// One of many people who work at once, and remembers what was answered as saved.
class Client {
 public:
  // Server numbers go round: among three servers client 2 visits server 2 and pushes through
  // server 0, while with a single server both are the same. The channel has to end in the name
  // that Push sends, such as m2 for the line "m2 round=7".
  Client(const Fleet& fleet, size_t number, Report& report)
      : fleet(fleet),
        number(number),
        report(report),
        visitor(fleet, number, report),
        keeper(fleet, number, report),
        pusher(fleet, number + 1, report),
        subscriber(fleet, number, http::Header{{"Authorization", http::BasicAuthorization(Login(number), Password)}},
                   text::Format("1/stream/clients/m%d", number)) {}

  static std::string Login(size_t number) { return text::Format("user-%d", number); }
  static constexpr const char* Password = "secret";

  void Work(const std::atomic<bool>& isOver) {
    for (int64_t round = 1; !isOver; ++round) {
      // True in rounds 1, 51, 101 and so on, so the first round signs in before anything else is
      // asked.
      if (round % 50 == 1) {
        visitor.SignIn(Login(number), Password);
        keeper.SignIn("admin", "admin");
        pusher.SignIn(Login(number), Password);
      }
      SaveDashboard(round);
      StoreFile(round);
      Push(round);
      visitor.Ask("GET", "/api/search?query=own&limit=20");
      visitor.Ask("POST", "/api/search-v2/", R"({"query":"own","limit":20})");
      visitor.Ask("POST", "/api/ds/query",
                  R"({"from":"now-1h","to":"now","queries":[)"
                  R"({"refId":"A","datasource":{"uid":"test"},"scenarioId":"random_walk"}]})");
      visitor.Ask("POST", "/api/annotations", R"({"text":"deployed","tags":["endurance"]})");
      visitor.Ask("GET", "/api/annotations?tags=endurance&limit=10");
      visitor.Ask("GET", "/api/prometheus/zephrin/api/v1/alerts");
      visitor.Ask("GET", "/");
    }
  }

  /// Whether everything that was answered as saved is there.
  void CheckSaves() {
    const auto stored = visitor.Ask("GET", Dashboard());
    // A higher version than the remembered one is fine, since a save can succeed though its answer
    // is lost: with 41 remembered, 42 passes and 40 is a fault. A savedVersion of 0 means that no
    // save was ever confirmed, which is a fault too.
    if (savedVersion == 0 || !stored || stored->Json()["dashboard"]["version"].AsInt64().value_or(0) < savedVersion) {
      report.Fault(text::Format("version %d of the dashboard of client %d is lost", savedVersion, number));
    }
    const auto file = keeper.Ask("GET", File());
    // The stored text ends with the round, as StoreFile writes it. Text that can't be read as a
    // number counts as round 0 and so as lost.
    if (storedRound == 0 || !file || text::ParseInt(text::Cut(file->Body, "round ").After).Or(0) < storedRound) {
      report.Fault(text::Format("round %d of the file of client %d is lost", storedRound, number));
    }
  }

 private:
  std::string Dashboard() const { return text::Format("/api/dashboards/uid/own-%d", number); }
  // Has to name the same place as the folder and the filename in StoreFile's upload.
  std::string File() const { return text::Format("/api/storage/read/content/clients/%d.png", number); }

  void SaveDashboard(int64_t round) {
    const auto saved = visitor.Ask(
        "POST", "/api/dashboards/db",
        text::Format(R"({"overwrite":true,"dashboard":{"uid":"own-%d","title":"Own %d","tags":["round"],"round":%d}})",
                     number, number, round));
    // Without a confirmed save the older version stays, so CheckSaves never demands what no server
    // has promised.
    if (saved && saved->Status == 200) {
      savedVersion = saved->Json()["version"].AsInt64().value_or(0);
    }
    visitor.Ask("GET", Dashboard());
  }

  void StoreFile(int64_t round) {
    // The head goes unquoted after "name=", which lets the file's part append its filename, as in
    // "file; filename=3.png".
    const auto part = [](std::string_view head, std::string_view content) {
      return text::Concat("--part\r\nContent-Disposition: form-data; name=", head, "\r\n\r\n", content, "\r\n");
    };
    // The boundary must match the "--part" lines of the body. The header would go with each later
    // request of keeper, so it is taken away again after the upload.
    keeper.Header().Set("Content-Type", "multipart/form-data; boundary=part");
    if (keeper.Do("POST", "/api/storage/upload",
                  text::Concat(part("folder", "content/clients"), part("overwriteExistingFile", "true"),
                               part(text::Format("file; filename=%d.png", number),
                                    text::Format("\x89PNG\r\n\x1A\nround %d", round)),
                               "--part--\r\n"))) {
      storedRound = round;
    }
    keeper.Header().Del("Content-Type");
    keeper.Ask("GET", File());
  }

  /// Through another server than the one that the subscriber is connected to.
  void Push(int64_t round) {
    // An outage since the last time has ended the subscriber's connection.
    const Instant before = std::exchange(lastPush, clock.Monotonic());
    // The subscription has to stand before the push, or the metric could pass unheard and Await
    // would wait in vain. Follow returns at once while the connection lasts; when a read fails,
    // Await drops it, and the next round connects anew.
    Result<> heard = subscriber.Follow();
    if (heard && pusher.Do("POST", "/api/live/push/clients", text::Format("m%d round=%d", number, round))) {
      heard = subscriber.Await(round);
    }
    report.Count(heard ? "pushed metrics that came" : "pushed metrics that didn't come");
    // An outage of anything since the previous push is an excuse, not just one of a certain
    // server, because the push and the subscription may use different ones.
    if (!heard && !fleet.WasOut(before)) {
      report.Fault(text::Format("client %d doesn't get its metric: %v", number, heard.Err()));
    }
  }

  // The fleet and the report are only referred to, so both have to outlive the client.
  const Fleet& fleet;
  const size_t number;
  Report& report;
  tasks::Clock& clock = tasks::Clock::System();
  Visitor visitor;
  Visitor keeper;  ///< Only a server administrator may store files.
  Visitor pusher;
  Subscriber subscriber;
  // Its first value is read from clock, which therefore has to be declared before it.
  Instant lastPush = clock.Monotonic();
  int64_t savedVersion = 0;
  int64_t storedRound = 0;
};

}  // namespace lumeris::endurance
