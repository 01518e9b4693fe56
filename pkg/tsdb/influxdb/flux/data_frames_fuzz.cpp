/*
 * Reads arbitrary bytes as a server's answer under low limits and requires that the response,
 * failed or not, marshals to JSON.
 */
#include <cstdint>

#include "pkg/tsdb/influxdb/flux/data_frames.h"

// The input is an answer.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  io::StringReader answer{{reinterpret_cast<const char*>(data), size}};
  const backend::DataResponse response = flux::ReadDataFrames(answer, 10, 10);
  MUST(response.MarshalJSON());
  return 0;
}
