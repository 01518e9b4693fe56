#include <cstdint>

#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/api/login/sign_in.h"

/// What is accepted must lead to this host, also as a browser reads it: without tabs and line breaks, and with
/// backslashes as slashes.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view address(reinterpret_cast<const char*>(data), size);
  for (const std::string_view subURL : {"", "/console"}) {
    if (!api::ValidateRedirectTo(address, subURL)) {
      continue;
    }
    const std::string asBrowsersRead = text::ReplaceAll(text::Join(text::FieldsBy(address, "\t\r\n"), ""), "\\", "/");
    const url::URL target = MUST(url::Parse(asBrowsersRead));
    if (target.IsAbs() || asBrowsersRead.starts_with("//") || !target.Path.starts_with(text::Concat(subURL, "/"))) {
      errors::Fail("%q leaves the console", address);
    }
  }
  return 0;
}
