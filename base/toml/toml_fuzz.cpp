#include <map>
#include <vector>

#include "base/toml/toml.h"

namespace lumeris::toml {
namespace {

struct Sample {
  uint8_t A = 0;
  std::optional<bool> B;
  double C = 0;
  std::vector<Sample> D;
  std::map<int, std::string> E;
};
DESCRIBE(Sample, FIELD(A), FIELD(B), FIELD(C), FIELD(D), FIELD(E));

}  // namespace
}  // namespace lumeris::toml

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::toml::Sample sample;
  lumeris::toml::Unmarshal({reinterpret_cast<const char*>(data), size}, sample).Ignore();
  return 0;
}
