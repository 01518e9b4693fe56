/*
 * Feeds arbitrary bytes as an OpenTSDB answer through JSON parsing, conversion to frames and
 * marshalling. Input that fails one of the first two steps is dropped, but frames once built must
 * marshal.
 */
#include <cstdint>

#include "base/json/json.h"
#include "pkg/tsdb/opentsdb/response.h"
#include "plugin-sdk/backend/data.h"

// The input is an answer.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  static const log::Logger logger = log::New("fuzzer");
  const auto series =
      json::Unmarshal<std::vector<opentsdb::OpenTsdbResponse>>({reinterpret_cast<const char*>(data), size});
  if (!series) {
    return 0;
  }
  if (const Result<data::Frames> frames = opentsdb::ToDataFrames(*series, logger)) {
    MUST(backend::QueryDataResponse{.Responses = {{"A", {.Frames = *frames}}}}.MarshalJSON());
  }
  return 0;
}
