/*
 * Builds layers around the sender of HTTP requests. Each function returns a name with a factory,
 * which gets the options and the next sender and returns the sender to use in its place. What
 * depends on the options alone is worked out once in the factory; the rest runs for each request
 * before it is handed on. One layer can also answer by itself, and then nothing behind it sees the
 * request.
 */
#include "pkg/tsdb/prometheus/middleware/middleware.h"

#include "base/http/status.h"
#include "base/net/address.h"
#include "base/text/strings.h"
#include "plugin-sdk/backend/http_settings.h"

namespace lumeris::prometheus::middleware {
namespace {

using backend::httpclient::Middleware;
using backend::httpclient::Options;

// Each gap ends in an empty string: no entry under the key, an entry of another type, for which
// the pointer form of `any_cast` gives null, or a member that is no string.
std::string ConfiguredParameters(const Options& options) {
  const auto data = options.CustomOptions.find(backend::DataOptionKey);
  const auto* settings = data != options.CustomOptions.end() ? std::any_cast<json::Value>(&data->second) : nullptr;
  return settings != nullptr ? std::string((*settings)["customQueryParameters"].AsString().value_or("")) : "";
}

bool IsNearby(const url::URL& url) {
  const std::optional<net::IP> address = net::ParseIP(url.Hostname());
  return address ? address->IsLoopback() : text::AsciiEqualFold(url.Hostname(), "localhost");
}

}  // namespace

Middleware CustomQueryParameters(log::Logger logger) {
  return {"prom-custom-query-parameters",
          [logger = std::move(logger)](const Options& options, http::Sender next) -> http::Sender {
            const Result<url::Values> parameters = url::ParseQuery(ConfiguredParameters(options));
            if (!parameters) {
              logger.Error("Failed to parse custom query parameters, skipping middleware", "error", parameters.Err());
              return next;
            }
            // With nothing to add the layer drops out, so queries stay as written instead of being
            // encoded anew.
            if (parameters->empty()) {
              return next;
            }
            return http::RoundTripperFunc([parameters = *parameters, next](http::Request request) {
              url::Values all = request.URL.Query();
              for (const auto& [name, values] : parameters) {
                for (const std::string& value : values) {
                  // Adds beside the request's own values and replaces none: a=1 in the request and
                  // a=2 configured send both.
                  all.Add(name, value);
                }
              }
              request.URL.RawQuery = all.Encode();
              return next->RoundTrip(std::move(request));
            });
          }};
}

Middleware ForceHttpGet() {
  return {"force-http-get", [](const Options& /*options*/, http::Sender next) {
            return http::RoundTripperFunc([next](http::Request request) -> Result<http::Response> {
              if (request.Method != "POST") {
                return next->RoundTrip(std::move(request));
              }
              // A response and not an error, so that callers can tell from the status that the
              // method was refused.
              http::Response refusal;
              refusal.StatusCode = http::StatusMethodNotAllowed;
              refusal.Status = "405 Method Not Allowed";
              refusal.Body = std::make_unique<io::StringReader>("");
              refusal.ContentLength = 0;
              return refusal;
            });
          }};
}

Middleware IdentityNearby() {
  return {"prom-identity-nearby", [](const Options& /*options*/, http::Sender next) {
            return http::RoundTripperFunc([next](http::Request request) {
              if (!request.Header.Has("Accept-Encoding") && IsNearby(request.URL)) {
                request.Header.Set("Accept-Encoding", "identity");
              }
              return next->RoundTrip(std::move(request));
            });
          }};
}

Middleware ReqHeadersMiddleware(std::map<std::string, std::string> headers) {
  return {"prometheus-req-headers-middleware",
          [headers = std::move(headers)](const Options& /*options*/, http::Sender next) {
            return http::RoundTripperFunc([headers, next](http::Request request) {
              for (const auto& [name, value] : headers) {
                // Without this, a value the request already has under the name would stay beside
                // the new one.
                request.Header.Del(name);
                request.Header.AddVerbatim(name, value);
              }
              return next->RoundTrip(std::move(request));
            });
          }};
}

}  // namespace lumeris::prometheus::middleware
