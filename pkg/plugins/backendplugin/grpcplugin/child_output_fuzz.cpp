#include <cstdint>

#include "pkg/plugins/backendplugin/grpcplugin/child_output.h"

// The input is what a plug-in's process writes, once to each stream.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  grpcplugin::ParseHandshake(input).Ignore();
  grpcplugin::ChildLog log(log::New("plugin.fuzzed"));
  log.Feed(input);
  return 0;
}
