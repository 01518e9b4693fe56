#include <cstdint>
#include <cstdlib>

#include "alertmanager/silence/silencepb/silence.h"

/// What was read and written is the same when that is done again.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris::alertmanager::silencepb;
  if (const auto state = DecodeState({reinterpret_cast<const char*>(data), size}); state.Ok()) {
    const std::string written = MUST(MarshalState(*state));
    if (MUST(MarshalState(MUST(DecodeState(written)))) != written) {
      std::abort();
    }
  }
  return 0;
}
