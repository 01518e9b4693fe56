#include <cstdint>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/tsdb/elasticsearch/response_parser.h"

// The input is the model of a query; then, on a line of its own, the server's answer to it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const auto [model, body, found] = text::Cut({reinterpret_cast<const char*>(data), size}, "\n");
  es::MultiSearchResponse answer;
  const Result<std::vector<elasticsearch::Query>> queries =
      elasticsearch::ParseQueries({{.RefID = "A", .JSON = std::string(model)}});
  if (!found || !queries || !json::Unmarshal(body, answer, json::Numbers::Double)) {
    return 0;
  }
  if (const Result<backend::QueryDataResponse> response = elasticsearch::GetTimeSeries(answer, *queries)) {
    MUST(response->MarshalJSON());  // Needs columns of equal length.
  }
  return 0;
}
