#include <cstdint>

#include "base/url/url.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  url::ParseRequestURI(input).Ignore();
  if (const auto parsed = url::Parse(input)) {
    url::Parse(parsed->ResolveReference(*parsed).String()).Ignore();
    const url::Values query = parsed->Query();
    if (MUST(url::ParseQuery(query.Encode())) != query ||
        MUST(url::PathUnescape(parsed->EscapedPath())) != parsed->Path) {
      errors::Fail("encoding changed the meaning of %q", input);
    }
  }
  return 0;
}
