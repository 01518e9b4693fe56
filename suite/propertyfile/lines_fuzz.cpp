#include <cstdint>

#include "base/text/strings.h"
#include "suite/propertyfile/lines.h"

// The first line of the input is the new value of the key "K" in the rest.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const auto [value, content, found] = text::Cut({reinterpret_cast<const char*>(data), size}, "\n");
  const Result<std::string> updated = propertyfile::Update(content, {{"K", std::string(value)}});
  if (!updated) {
    return 0;
  }
  const bool othersAreTheSame = *propertyfile::Delete(*updated, "K") == *propertyfile::Delete(content, "K");
  const bool isSet = (*propertyfile::Parse(*updated)).at("K") == text::Trim(value, " \t\f");
  if (!othersAreTheSame || !isSet) {
    __builtin_trap();
  }
  return 0;
}
