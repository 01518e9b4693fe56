#include "base/http/proxy/inspect.h"

#include "base/http/wire/head.h"
#include "base/text/strings.h"

namespace lumeris::http {

Result<std::string> PeekBody(Request& request) {
  if (!request.Body) {
    return "";
  }
  std::string bytes = TRY(io::ReadAll(*request.Body));
  request.SetBody(bytes);
  return bytes;
}

Result<std::string> PeekBody(Response& response) {
  if (!response.Body) {
    return "";
  }
  std::string bytes = TRY(io::ReadAll(*response.Body));
  response.Body = std::make_unique<io::StringReader>(bytes);
  return bytes;
}

std::string DumpRequest(const Request& request, std::string_view body) {
  std::string dump = text::Concat(request.Method, " ", request.URL.RequestURI(), " HTTP/1.1", wire::LineEnd);
  wire::AppendField(dump, "Host", request.Host.empty() ? request.URL.Host : request.Host);
  for (const Header::Field& field : request.Header) {
    wire::AppendField(dump, field.Name, field.Value);
  }
  return dump.append(wire::LineEnd).append(body);
}

}  // namespace lumeris::http
