// A query whose answer is 1,000 series of 1,000 points, from nginx through the server's API and back to the client,
// against RapidJSON, which only parses and writes the same bytes. A small answer against the data source proxy. And the
// memory that the large one takes.

#include <malloc.h>

#include <cstdio>

#include "base/http/testkit/nginx.h"
#include "base/os/file.h"
#include "base/os/memory.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "bench/lib/prometheus_answer.h"
#include "bench/lib/rapidjson.h"
#include "bench/lib/timing.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/prometheus/prometheus.h"

namespace lumeris {
namespace {

constexpr int Rounds = 10;
constexpr int SmallRequests = 200;
constexpr int64_t Points = 1'000'000;

class Source {
 public:
  Source() {
    folder.Write("large/api/v1/query_range", large);
    folder.Write("small/api/v1/query_range", MakePrometheusAnswer(1, 100));
  }

  const std::string large = MakePrometheusAnswer(1000, 1000);
  const std::string url = text::Format("http://127.0.0.1:%d", testkit::FreePort());

 private:
  const testkit::TempFolder folder;
  const http::testkit::Nginx server{
      folder, text::Format("server { listen %s; root .; }", std::string_view(url).substr(strlen("http://")))};
};

void MeasureQueries(const Source& source, std::string_view toggle) {
  testkit::Console console(text::Concat("[feature_toggles]\nenable = ", toggle));
  testkit::Caller admin = console.As(console.Admin());
  for (const std::string_view name : {"large", "small"}) {
    admin.Post("/api/datasources",
               text::Format(R"({"name":"%s","uid":"%s","type":"prometheus","access":"proxy","url":"%s/%s",)"
                            R"("jsonData":{"httpMethod":"GET"}})",
                            name, name, source.url, name));
  }
  console.Clock.Advance(1min);  // For some seconds after a change its secrets are read from the database.

  const auto ask = [&](std::string_view name) {
    const testkit::Answer answer = admin.Post(
        "/api/ds/query", text::Format(R"({"from":"1650000000000","to":"1650015000000","queries":[)"
                                      R"({"refId":"A","datasource":{"uid":"%s"},"expr":"load","range":true}]})",
                                      name));
    if (answer.Status != http::StatusOK) {
      errors::Fail("status %d: %s", answer.Status, answer.Body.substr(0, 1000));
    }
  };

  Timing ours, theirs, smallOurs, smallProxied;
  for (int round = 0; round < Rounds; ++round) {
    ours.Run([&] { ask("large"); });
    theirs.Run([&] { ThroughRapidJson(source.large); });
    smallOurs.Run([&] {
      for (int request = 0; request < SmallRequests; ++request) {
        ask("small");
      }
    });
    smallProxied.Run([&] {
      for (int request = 0; request < SmallRequests; ++request) {
        admin.Get("/api/datasources/proxy/uid/small/api/v1/query_range?query=load");
      }
    });
  }
  std::printf("Toggles: %s\n", toggle.empty() ? "none" : std::string(toggle).c_str());
  std::printf("  Query of %.0f MB: %.0f ms, RapidJSON %.0f ms, ratio %.2f (at most 2.5)\n",
              static_cast<double>(source.large.size()) / 1e6, ours.Best, theirs.Best, ours.Best / theirs.Best);
  std::printf("  Queries of 100 points a second: %.0f, proxied %.0f, ratio %.2f (at least 0.5)\n",
              SmallRequests / smallOurs.Best * 1000, SmallRequests / smallProxied.Best * 1000,
              smallProxied.Best / smallOurs.Best);
}

/// The memory of this process in bytes, by the field's name in the kernel's status.
int64_t Memory(std::string_view field) {
  const std::string status = MUST(os::ReadFile("/proc/self/status"));
  const auto line = text::Cut(status, text::Concat(field, ":")).After;
  return MUST(text::ParseInt(text::Fields(line).front())) * 1024;
}

void MeasureMemory(const Source& source) {
  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  const setting::Cfg cfg;
  const testkit::Toggles toggles{featuremgmt::FlagPrometheusStreamingJSONParser};
  prometheus::Service service(*clients, cfg, toggles, nullptr, tasks::Clock::System());
  const backend::DataSourceInstanceSettings settings{.ID = 1, .URL = source.url + "/large", .JSONData = "{}"};
  malloc_trim(0);  // Or the query would live on what was freed before it.

  MUST(os::WriteFile("/proc/self/clear_refs", "5"));  // Resets the peak.
  const int64_t before = Memory("VmRSS");
  const backend::QueryDataResponse response = MUST(service.QueryData(
      {}, {.PluginContext = {.DataSourceInstanceSettings = settings}, .Queries = {{.RefID = "A", .JSON = "{}"}}}));
  std::printf("Memory for a point: %lld bytes (under 80)\n",
              static_cast<long long>((Memory("VmHWM") - before) / Points));
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  log::SetOutputs({});
  os::KeepFreedMemory();  // As the server does.
  const Source source;
  MeasureMemory(source);
  for (const std::string_view toggle : {std::string_view(), featuremgmt::FlagPrometheusStreamingJSONParser}) {
    MeasureQueries(source, toggle);
  }
}
