#include <cstdint>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/tsdb/elasticsearch/search.h"
#include "pkg/tsdb/elasticsearch/settings.h"

// The input is a start and an end in milliseconds, with the index pattern behind them; then, each on a line of its own,
// the settings of the data source and the model of a query.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  static const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  std::vector<std::string> lines = text::SplitN({reinterpret_cast<const char*>(data), size}, "\n", 3);
  lines.resize(3);
  std::vector<std::string> times = text::SplitN(lines[0], " ", 3);
  times.resize(3);
  const auto time = [&](size_t part) { return Time::FromUnixMilli(text::ParseIntClamped(times[part])); };
  backend::TimeRange range{time(0), time(1)};
  if (range.Duration() > 24h * 400) {
    range.To = range.From + 24h * 400;  // More indices only take longer.
  }

  const auto ds = elasticsearch::NewDatasourceInfo({}, {.Database = times[2], .JSONData = lines[1]});
  if (!ds) {
    return 0;
  }
  const Result<es::Client> client = es::OpenClient(*clients, **ds, range);
  Result<std::vector<elasticsearch::Query>> queries = elasticsearch::ParseQueries({{.RefID = "A", .JSON = lines[2]}});
  if (!client || !queries) {
    return 0;
  }
  if (const auto searches = elasticsearch::BuildSearches(*client, *queries, range)) {
    for (const es::SearchRequest& search : *searches) {
      MUST(json::Validate(search.Body));
    }
  }
  return 0;
}
