#include <cstdint>

#include "base/text/strings.h"
#include "proxy/forwarding/target_url.h"

// The input is the target of a request, up to its query in percent form.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const Result<url::URL> request = url::ParseRequestURI({reinterpret_cast<const char*>(data), size});
  if (!request) {
    return 0;
  }
  for (const std::string_view base : {"https://host:8443/a%2Fb", "http://host/base/", "http://host", ""}) {
    const url::URL before = MUST(url::Parse(base));
    const url::URL target = MUST(forwarding::TargetURL(base, request->Path, request->RawQuery));
    const std::string path = text::Concat(text::TrimSuffix(before.EscapedPath(), "/"), "/");
    // What a server makes of the line that it is sent.
    const Result<url::URL> received = url::ParseRequestURI(target.RequestURI());
    if (target.Scheme != before.Scheme || target.Host != before.Host || !target.EscapedPath().starts_with(path) ||
        !received || received->Path != MUST(url::PathUnescape(path)) + request->Path ||
        received->RawQuery != request->RawQuery) {
      errors::Fail("%q leads to %q below %q", request->String(), target.String(), base);
    }
  }
  return 0;
}
