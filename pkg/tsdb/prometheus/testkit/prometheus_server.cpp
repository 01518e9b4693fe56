/*
 * Starts a Prometheus process for a test and waits until it serves. `Prepare` writes the files
 * that the options call for into the temporary folder and returns the command line; the
 * constructor picks the port, runs the command and blocks until the server reports that it is
 * ready.
 */
#include "pkg/tsdb/prometheus/testkit/prometheus_server.h"

#include "base/text/format.h"
#include "base/text/strings.h"

namespace lumeris::prometheus::testkit {
namespace {

constexpr std::string_view Scraping = R"(
scrape_configs:
  - job_name: test
    scrape_interval: 100ms
    scrape_timeout: 100ms
    static_configs: [{targets: ["%s"]}]
)";

constexpr std::string_view Evaluation = R"(
global: {evaluation_interval: 100ms}
rule_files: ["%s"]
)";

lumeris::testkit::Command Prepare(const lumeris::testkit::TempFolder& folder, std::string_view url,
                                  const PrometheusServer::Options& options) {
  // Stored before the server starts, as blocks in the folder that it then opens as its storage.
  if (!options.Samples.empty()) {
    // OpenMetrics text has to end with "# EOF", so the caller leaves that line out.
    const std::string samples = folder.Write("samples.txt", text::Concat(options.Samples, "# EOF\n"));
    const lumeris::testkit::Outcome stored = lumeris::testkit::Run(
        {{"promtool", "tsdb", "create-blocks-from", "openmetrics", "--quiet", samples, folder / "data"}});
    if (stored.Status != 0) {
      errors::Fail("promtool: %s", stored.Output);
    }
  }
  std::string config = options.Target.empty() ? "" : text::Format(Scraping, options.Target);
  if (!options.Rules.empty()) {
    config += text::Format(Evaluation, folder.Write("rules.yml", std::string(options.Rules)));
  }
  // The long retention keeps samples from far in the past, which the default of 15 days would
  // drop.
  return {{"prometheus", "--config.file=" + folder.Write("prometheus.yml", config),
           "--storage.tsdb.path=" + (folder / "data"), "--storage.tsdb.retention.time=100y",
           "--enable-feature=exemplar-storage", "--web.enable-remote-write-receiver",
           text::Concat("--web.listen-address=", text::TrimPrefix(url, "http://"))}};
}

}  // namespace

// `Prepare` uses `folder` and `url`, so the class must declare both before `process`.
PrometheusServer::PrometheusServer(const Options& options)
    : url(text::Format("http://127.0.0.1:%d", lumeris::testkit::FreePort())), process(Prepare(folder, url, options)) {
  process.AwaitOutput("Server is ready to receive web requests.");
}

}  // namespace lumeris::prometheus::testkit
