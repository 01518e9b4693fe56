// A query whose answer is 20 series of 500 points: through the server's API, against a real Graphite's own answer.

#include <cstdio>

#include "base/tasks/clock.h"
#include "base/text/format.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/tsdb/graphite/testkit/graphite_server.h"

namespace lumeris {
namespace {

// Serves a fixed set of series from a Graphite server and asks for it in two ways: directly at its
// render endpoint, and through the console's query API with that server as a data source. The
// Graphite server has to be up first, since its URL goes into the data source. Both requests cover
// the same range and pass through the same check, so the ratio shows what our server adds.
constexpr int Rounds = 100;

std::string MakeSeries(const Time& start) {
  std::string all = "{";
  for (int series = 0; series < 20; ++series) {
    all += text::Format(R"(%s"dc.host%d": [)", series == 0 ? "" : ",", series);
    for (int point = 1; point <= 500; ++point) {
      // Points run from one minute after the start to 500 minutes after it, which is exactly the
      // end of the query. The values are scattered but repeatable: series 0 begins with 104.729,
      // series 1 with 112.648.
      all += text::Format("%s[%d, %v]", point == 1 ? "" : ",", start.Unix() + 60 * point,
                          (series * 7919 + point * 104'729) % 1'000'003 / 1000.0);
    }
    all += "]";
  }
  return all + "}";
}

void Check(const testkit::Answer& answer) {
  // An answer holds 10,000 points, so even ten bytes for each reach this size. An empty or cut
  // answer thus can't pass as a fast one.
  if (answer.Status != http::StatusOK || answer.Body.size() < 100'000) {
    errors::Fail("status %d: %s", answer.Status, answer.Body.substr(0, 1000));
  }
}

void Run() {
  // The range lasts 8 hours 20 minutes and ends at least 1 hour 40 minutes ago, so no point lies
  // in the future.
  const Time start = tasks::Clock::System().Now().Truncate(1h) - 10h;
  const Time end = start + 500min;
  const graphite::testkit::GraphiteServer server(MakeSeries(start));
  testkit::Caller direct(server.URL());
  direct.Header.Set("Content-Type", "application/x-www-form-urlencoded");
  const std::string form =
      text::Format("target=dc.*&from=%d&until=%d&format=json&maxDataPoints=500", start.Unix(), end.Unix());

  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  admin.Post("/api/datasources",
             text::Format(R"({"name":"g","uid":"g","type":"graphite","access":"proxy","url":"%s"})", server.URL()));
  console.Clock.Advance(1min);  // For some seconds after a change its secrets are read from the database.
  const std::string query =
      text::Format(R"({"from":"%d","to":"%d","queries":[{"refId":"A","datasource":{"uid":"g"},"target":"dc.*"}]})",
                   start.UnixMilli(), end.UnixMilli());

  Timing ours, theirs;
  for (int round = 0; round < Rounds; ++round) {
    theirs.Run([&] { Check(direct.Post("/render", form)); });
    ours.Run([&] { Check(admin.Post("/api/ds/query", query)); });
  }
  std::printf("20 series of 500 points: %.1f ms, Graphite alone %.1f ms, ratio %.2f (at most 1.25)\n", ours.Best,
              theirs.Best, ours.Best / theirs.Best);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::log::SetOutputs({});
  lumeris::Run();
}
