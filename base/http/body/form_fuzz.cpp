/*
 * Parses a multipart body with an arbitrary rest and checks that each file found has as many
 * readable bytes as it claims.
 */
#include <cstdint>

#include "base/http/body/form.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  http::Request request;
  request.Header.Set("Content-Type", "multipart/form-data; boundary=B");
  // The input starts inside the part's header, so it can add a file name, end the header or begin
  // more parts.
  request.SetBody("--B\r\nContent-Disposition: form-data; name=" + std::string(input));
  http::ParseMultipartForm(request, 256).Ignore();
  // The form is set even when parsing failed.
  for (const http::FormFile& file : request.Form->Files) {
    if (MUST(io::ReadAll(*file.Open())).size() != file.Size) {
      errors::Fail("a file changed its size");
    }
  }
  return 0;
}
