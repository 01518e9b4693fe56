#include <cstdint>
#include <cstdlib>

#include "alertmanager/nflog/nflogpb/entry.h"

/// What was read and written is the same when that is done again.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using lumeris::alertmanager::nflogpb::MeshEntry;
  namespace protobuf = lumeris::protobuf;
  if (const auto entry = protobuf::Unmarshal<MeshEntry>({reinterpret_cast<const char*>(data), size}); entry.Ok()) {
    const std::string written = MUST(protobuf::Marshal(*entry));
    if (MUST(protobuf::Marshal(MUST(protobuf::Unmarshal<MeshEntry>(written)))) != written) {
      std::abort();
    }
  }
  return 0;
}
