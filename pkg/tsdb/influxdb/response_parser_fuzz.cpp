#include <cstdint>

#include "base/text/strings.h"
#include "pkg/tsdb/influxdb/response_parser.h"

// The input is an alias, a line feed and an answer.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const auto [alias, answer, _] = text::Cut({reinterpret_cast<const char*>(data), size}, "\n");
  influxdb::Query query;
  query.Alias = alias;
  io::StringReader body{std::string(answer)};
  const backend::QueryDataResponse response = influxdb::ResponseParser::Parse(body, {&query, 1});
  MUST(response.MarshalJSON());
  return 0;
}
