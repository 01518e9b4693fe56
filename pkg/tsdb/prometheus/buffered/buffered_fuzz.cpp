#include "pkg/tsdb/prometheus/buffered/buffered.h"

namespace lumeris::buffered {
namespace {

constexpr std::string_view NoSeries = R"({"status":"success","data":{"resultType":"matrix","result":[]}})";

/// Runs a query against a server that gives `answer` to requests for `path`, and finds nothing for all others.
void Exercise(std::string_view path, std::string_view answer) {
  const http::Sender server = http::RoundTripperFunc([&](const http::Request& request) -> Result<http::Response> {
    http::Response response;
    response.StatusCode = 200;
    response.Body =
        std::make_unique<io::StringReader>(std::string(request.URL.Path.ends_with(path) ? answer : NoSeries));
    return response;
  });
  const Buffered queries(MUST(CreateClient(server, "http://db")), "", nullptr, log::Logger());
  const Result<backend::QueryDataResponse> response =
      queries.ExecuteTimeSeriesQuery({}, {.Queries = {{.RefID = "A", .JSON = R"({"range":true,"exemplar":true})"}}});
  if (response) {
    MUST(response->MarshalJSON());  // Needs columns of equal length.
  }
}

}  // namespace
}  // namespace lumeris::buffered

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view answer(reinterpret_cast<const char*>(data), size);
  lumeris::buffered::Exercise("/query_range", answer);
  lumeris::buffered::Exercise("/query_exemplars", answer);
  return 0;
}
