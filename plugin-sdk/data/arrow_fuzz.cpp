/*
 * Feeds arbitrary bytes to the reader: it may reject them, but a frame that it accepts must encode
 * to JSON, and its Arrow form must come back byte for byte after another round trip.
 */
#include <cstdlib>

#include "plugin-sdk/data/arrow.h"

namespace lumeris::data {
namespace {

void Exercise(std::string_view file) {
  const Result<FramePtr> frame = UnmarshalArrowFrame(file);
  if (!frame) {
    return;
  }
  MUST((*frame)->MarshalJSON());
  const std::string ours = MUST(MarshalArrow(**frame));
  if (MUST(MarshalArrow(*MUST(UnmarshalArrowFrame(ours)))) != ours) {
    std::abort();
  }
}

}  // namespace
}  // namespace lumeris::data

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::data::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
