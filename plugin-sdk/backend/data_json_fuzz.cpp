#include <cstdint>

#include "plugin-sdk/backend/data.h"

// Whatever is read can be written. A failure of MUST ends the run.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::backend::QueryDataResponse response;
  if (!response.UnmarshalJSON({reinterpret_cast<const char*>(data), size})) {
    return 0;
  }
  for (const auto& [refID, answer] : response.Responses) {
    for (const lumeris::data::FramePtr& frame : answer.Frames.value_or(lumeris::data::Frames())) {
      // The input may have fewer columns than fields.
      if (!frame->RowLen()) {
        return 0;
      }
    }
  }
  MUST(response.MarshalJSON());
  return 0;
}
