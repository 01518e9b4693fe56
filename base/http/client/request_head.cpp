#include "base/http/client/request_head.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::http::client {
namespace {

constexpr std::string_view DefaultUserAgent = "http-client/1.1";
constexpr std::string_view ForbiddenInValues("\r\n\0", 3);

Result<wire::Framing> FramingOf(const Request& request) {
  if (request.ContentLength > 0) {
    if (!request.Body) {
      return errors::Format("http: request has a ContentLength of %d but no body", request.ContentLength);
    }
    return wire::Framing{wire::Framing::Kind::Counted, static_cast<uint64_t>(request.ContentLength)};
  }
  const bool isEmpty = !request.Body || (request.ContentLength == 0 && request.GetBody);
  return isEmpty ? wire::Framing() : wire::Framing{wire::Framing::Kind::Chunked};
}

/// The zone of an IPv6 address means something only on this machine.
std::string WithoutZone(std::string_view host) {
  const size_t zone = host.find('%');
  const size_t end = host.find(']');
  if (zone < end && end != std::string_view::npos) {
    return text::Concat(host.substr(0, zone), host.substr(end));
  }
  return std::string(host);
}

Result<> AppendLineAndHost(std::string& out, const Request& request, const Route& route) {
  const url::URL& url = request.URL;
  std::string target = url.RequestURI();
  if (route.SpeaksToProxy()) {
    target = text::Concat(url.Scheme, "://", WithoutZone(url.Host), target);
  }
  TRY(wire::AppendRequestLine(out, request.Method, target));

  if (!wire::IsValidHost(request.Host)) {
    return errors::Format("http: invalid host %q", request.Host);
  }
  wire::AppendField(out, "Host", WithoutZone(request.Host.empty() ? url.Host : request.Host));
  return {};
}

bool IsLeftOut(const Header::Field& field) {
  const auto is = [&](std::string_view name) { return text::AsciiEqualFold(field.Name, name); };
  return is("Host") || is("Content-Length") || is("Transfer-Encoding") || is("Trailer") ||
         (field.Value.empty() && (is("User-Agent") || is("Idempotency-Key")));
}

Result<> AppendCallersFields(std::string& out, const Header& header) {
  for (const Header::Field& field : header) {
    if (!IsToken(field.Name)) {
      return errors::Format("http: invalid header field name %q", field.Name);
    }
    // The message leaves the value out: it may be a secret.
    if (field.Value.find_first_of(ForbiddenInValues) != std::string_view::npos) {
      return errors::Format("http: invalid header field value for %q", field.Name);
    }
    if (!IsLeftOut(field)) {
      wire::AppendField(out, field.Name, field.Value);
    }
  }
  return {};
}

void AppendFraming(RequestHead& head, std::string_view method) {
  // Many servers insist on a length with these methods, also on one of 0.
  const bool usuallyHasBody = method == "POST" || method == "PUT" || method == "PATCH";
  if (head.Framing.By == wire::Framing::Kind::Chunked) {
    wire::AppendField(head.Bytes, "Transfer-Encoding", "chunked");
  } else if (head.HasBody() || usuallyHasBody) {
    wire::AppendField(head.Bytes, "Content-Length", text::FormatUint(head.Framing.Length));
  }
}

void AppendOwnFields(RequestHead& head, const Header& header, const Route& route) {
  if (!header.Has("User-Agent")) {
    wire::AppendField(head.Bytes, "User-Agent", DefaultUserAgent);
  }
  if (head.AsksForGzip) {
    wire::AppendField(head.Bytes, "Accept-Encoding", "gzip");
  }
  if (head.Closes && !header.Has("Connection")) {
    wire::AppendField(head.Bytes, "Connection", "close");
  }
  if (route.SpeaksToProxy() && !route.ProxyAuthorization.empty()) {
    wire::AppendField(head.Bytes, "Proxy-Authorization", route.ProxyAuthorization);
  }
}

}  // namespace

Result<RequestHead> RequestHead::Of(const Request& request, const Route& route, const TransportOptions& options) {
  const Header& header = request.Header;
  RequestHead head;
  head.Framing = TRY(FramingOf(request));
  head.ExpectsContinue =
      head.HasBody() && options.ExpectContinueTimeout > 0s && header.HasToken("Expect", "100-continue");
  // A range of compressed bytes can't be unpacked.
  head.AsksForGzip =
      !options.DisableCompression && request.Method != "HEAD" && !header.Has("Accept-Encoding") && !header.Has("Range");
  head.Closes = options.DisableKeepAlives || header.HasToken("Connection", "close") || request.Method == "CONNECT";

  TRY(AppendLineAndHost(head.Bytes, request, route));
  TRY(AppendCallersFields(head.Bytes, header));
  AppendFraming(head, request.Method);
  AppendOwnFields(head, header, route);
  head.Bytes += wire::LineEnd;
  return head;
}

}  // namespace lumeris::http::client
