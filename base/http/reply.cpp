#include "base/http/reply.h"

#include <algorithm>

#include "base/text/html.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

std::string EscapeUnprintable(std::string_view location) {
  std::string escaped;
  for (const char& byte : location) {
    if (byte >= ' ' && byte <= '~') {
      escaped += byte;
    } else {
      escaped += url::PathEscape({&byte, 1});
    }
  }
  return escaped;
}

bool NamesSchemeOrHost(std::string_view target) {
  const size_t delimiter = target.find_first_of(":/");
  const bool hasScheme = delimiter != std::string_view::npos && target[delimiter] == ':';
  return hasScheme || (target.starts_with("//") && !target.starts_with("///"));
}

std::string ResolveLocation(const Request& request, std::string_view location) {
  const std::string_view target = location.substr(0, location.find_first_of("?#"));
  if (NamesSchemeOrHost(target)) {
    return std::string(location);
  }
  const std::string requested = request.URL.EscapedPath();
  const std::string joined = text::Concat("/", target.starts_with('/') ? "" : path::Split(requested).Dir, target);
  std::string resolved = path::Clean(joined);
  if (joined.ends_with('/') && !resolved.ends_with('/')) {
    resolved += '/';
  }
  // Browsers read a backslash as a slash, which would make a host of "/\host".
  return text::Concat(text::ReplaceAll(resolved, "\\", "%5C"), location.substr(target.size()));
}

}  // namespace

void ReplyError(ResponseWriter& writer, std::string_view message, int status) {
  Header& header = writer.Header();
  header.Del("Content-Length");
  header.Set("Content-Type", "text/plain; charset=utf-8");
  header.Set("X-Content-Type-Options", "nosniff");
  writer.WriteHeader(status);
  writer.Write(text::Concat(message, "\n")).Ignore();
}

void ReplyNotFound(ResponseWriter& writer, Request& /*request*/) {
  ReplyError(writer, "404 page not found", StatusNotFound);
}

void Redirect(ResponseWriter& writer, const Request& request, std::string_view location, int status) {
  const std::string target = ResolveLocation(request, EscapeUnprintable(location));
  Header& header = writer.Header();
  header.Set("Location", target);

  const bool withLink = !header.Has("Content-Type") && (request.Method == "GET" || request.Method == "HEAD");
  if (withLink) {
    header.Set("Content-Type", "text/html; charset=utf-8");
  }
  writer.WriteHeader(status);
  if (withLink) {
    writer.Write(text::Concat("<a href=\"", text::EscapeHtml(target), "\">", StatusText(status), "</a>.\n\n")).Ignore();
  }
}

}  // namespace lumeris::http
