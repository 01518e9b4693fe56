/*
 * Checks that a frame read from arbitrary text survives a round trip: its JSON must read back and
 * be written again byte for byte, and its Arrow form must be readable too.
 */
#include <cstdlib>

#include "plugin-sdk/data/arrow.h"
#include "plugin-sdk/data/frame_json.h"

namespace lumeris::data {
namespace {

void Exercise(std::string_view text) {
  Frame frame;
  // The input may have fewer columns than fields.
  if (!frame.UnmarshalJSON(text) || !frame.RowLen()) {
    return;
  }
  const std::string written = MUST(frame.MarshalJSON());
  Frame again;
  MUST(again.UnmarshalJSON(written));
  // Compared with the first writing, not with the input, which may spell the same frame
  // differently.
  if (MUST(again.MarshalJSON()) != written) {
    std::abort();
  }
  MUST(UnmarshalArrowFrame(MUST(MarshalArrow(frame))));
}

}  // namespace
}  // namespace lumeris::data

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::data::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
