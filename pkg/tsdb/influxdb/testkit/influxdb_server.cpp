/*
 * Runs a real influxd process for tests and talks to it over HTTP. The constructor returns once
 * the server listens and the database "metrics" exists, so Write can be called right away.
 */
#include "pkg/tsdb/influxdb/testkit/influxdb_server.h"

#include "base/http/client.h"
#include "base/io/io.h"
#include "base/text/strings.h"

namespace lumeris::testkit {

InfluxDBServer::InfluxDBServer()
    : url(text::Format("http://127.0.0.1:%d", FreePort())),
      process({.Arguments = {"influxd", "run", "-config", "/dev/null"},
               .Environment = {{"INFLUXDB_META_DIR", folder / "meta"},
                               {"INFLUXDB_DATA_DIR", folder / "data"},
                               {"INFLUXDB_DATA_WAL_DIR", folder / "wal"},
                               {"INFLUXDB_BIND_ADDRESS", "127.0.0.1:0"},
                               {"INFLUXDB_HTTP_BIND_ADDRESS", url.substr(7)},
                               {"INFLUXDB_REPORTING_DISABLED", "true"},
                               {"INFLUXDB_MONITOR_STORE_ENABLED", "false"}}}) {
  // Without this wait the first request could come before the server accepts connections.
  process.AwaitOutput("Listening for signals");
  Post("/query", "q=CREATE+DATABASE+metrics");
}

void InfluxDBServer::Write(std::string lines, std::string_view precision) const {
  Post(text::Concat("/write?db=metrics&precision=", precision), std::move(lines));
}

// Reads the answer to its end before returning, which also provides the text for a failure. Any
// status from 300 on fails.
void InfluxDBServer::Post(std::string_view path, std::string body) const {
  const http::Response response =
      MUST(http::Client{}.Post({}, text::Concat(url, path), "application/x-www-form-urlencoded", std::move(body)));
  // The status comes first, and then the work is done while somebody waits for the answer.
  const std::string answer = MUST(io::ReadAll(*response.Body));
  if (response.StatusCode >= http::StatusMultipleChoices) {
    errors::Fail("influxd: %s", answer);
  }
}

}  // namespace lumeris::testkit
