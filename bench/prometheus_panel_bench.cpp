// A panel of 50 series of 60 points: through the server's API, against asking the scripted Prometheus directly.

#include <cstdio>

#include "base/http/testkit/test_server.h"
#include "base/os/memory.h"
#include "base/text/format.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"

namespace lumeris {
namespace {

constexpr int Rounds = 3000;

/// What a query for rates gives: their values have all the digits that a double can need.
std::string MakeRates() {
  std::string answer = R"({"status":"success","data":{"resultType":"matrix","result":[)";
  for (int series = 0; series < 50; ++series) {
    answer += text::Format(R"(%s{"metric":{"instance":"host-%d:9100","job":"node","mode":"user"},"values":[)",
                           series == 0 ? "" : ",", series);
    for (int point = 0; point < 60; ++point) {
      answer += text::Format(R"(%s[%d,"%v"])", point == 0 ? "" : ",", 1'650'000'000 + 15 * point,
                             (series * 7919 + point * 104'729) % 1'000'003 / 7000.0);
    }
    answer += "]}";
  }
  return answer + "]}}";
}

void Check(const testkit::Answer& answer) {
  if (answer.Status != http::StatusOK || answer.Body.size() < 50'000) {
    errors::Fail("status %d: %s", answer.Status, answer.Body.substr(0, 1000));
  }
}

void Run() {
  const std::string rates = MakeRates();
  const http::testkit::TestServer server([&](http::ResponseWriter& writer, http::Request& /*request*/) {
    writer.Header().Set("Content-Type", "application/json");
    writer.Write(rates).Ignore();
  });
  testkit::Caller direct(server.URL());

  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  admin.Post("/api/datasources",
             text::Format(R"({"name":"p","uid":"p","type":"prometheus","access":"proxy","url":"%s"})", server.URL()));
  console.Clock.Advance(1min);  // For some seconds after a change its secrets are read from the database.

  Timing ours, theirs;
  for (int round = 0; round < Rounds; ++round) {
    theirs.Run([&] { Check(direct.Get("/api/v1/query_range?query=load")); });
    ours.Run([&] {
      Check(admin.Post("/api/ds/query", R"({"from":"1650000000000","to":"1650000900000","queries":[)"
                                        R"({"refId":"A","datasource":{"uid":"p"},"expr":"load","range":true}]})"));
    });
  }
  std::printf("50 series of 60 points: %.2f ms (under 1), the scripted Prometheus alone %.2f ms, ratio %.1f\n",
              ours.Best, theirs.Best, ours.Best / theirs.Best);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::log::SetOutputs({});
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::Run();
}
