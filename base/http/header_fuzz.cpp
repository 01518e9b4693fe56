/*
 * Feeds arbitrary bytes to the parsers of cookies, dates and media types and to content sniffing.
 * The results are dropped: what counts is that no call crashes.
 */
#include <cstdint>

#include "base/http/content/content_type.h"
#include "base/http/content/date.h"
#include "base/http/content/sniff.h"
#include "base/http/cookie.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  const http::Header header{{"Cookie", input}, {"Set-Cookie", input}};
  http::ReadCookies(header);
  http::ReadSetCookies(header);
  http::ParseDate(input);
  http::ParseMediaType(input).Ignore();
  http::DetectContentType(input);
  return 0;
}
