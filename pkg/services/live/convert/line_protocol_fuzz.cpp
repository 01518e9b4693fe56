/*
 * Feeds the fuzzer's bytes to Convert in both formats; an error is an acceptable outcome, but each
 * frame that comes out must be able to tell its row length.
 */
#include <cstdint>

#include "base/tasks/clock.h"
#include "pkg/services/live/convert/convert.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view body(reinterpret_cast<const char*>(data), size);
  for (const std::string_view format : {"labels_column", "wide"}) {
    const Result<data::Frames> frames = convert::Convert(body, format, tasks::Clock::System());
    for (const data::FramePtr& frame : frames.Or({})) {
      MUST(frame->RowLen());
    }
  }
  return 0;
}
