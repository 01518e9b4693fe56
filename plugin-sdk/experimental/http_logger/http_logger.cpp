#include "plugin-sdk/experimental/http_logger/http_logger.h"

#include "base/http/proxy/inspect.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/text/path.h"
#include "plugin-sdk/experimental/fixture/fixture.h"
#include "plugin-sdk/experimental/storage/har.h"

namespace lumeris::experimental::http_logger {
namespace {

std::string DefaultPath(std::string_view pluginID) {
  if (std::optional<std::string> configured = os::LookupEnv("ZQ_PLUGIN_HAR_LOG_PATH")) {
    return std::move(*configured);
  }
  const std::string name = text::Format("%s_%d.har", pluginID, tasks::Clock::System().Now().UnixMilli());
  return path::Join(os::TemporaryDirectory(), name);
}

bool IsEnabledByEnvironment() {
  return os::GetEnv("ZQ_PLUGIN_HAR_LOG_ENABLED") == "true";
}

class HTTPLogger final : public http::RoundTripper {
 public:
  HTTPLogger(http::Sender proxied, Options options)
      : enabled(std::move(options.EnabledFn)),
        proxied(std::move(proxied)),
        fixture(storage::NewHARStorage(std::move(options.Path), tasks::Clock::System())) {
    fixture.WithRequestProcessor([secrets = std::move(options.SecretHeaders)](http::Request& request) {
      fixture::DefaultProcessRequest(request);
      secrets.RemoveFrom(request.Header);
    });
  }

  Result<http::Response> RoundTrip(http::Request request) override {
    if (!enabled()) {
      return proxied->RoundTrip(std::move(request));
    }
    std::string body = TRY(http::PeekBody(request));
    http::Response response = TRY(proxied->RoundTrip(request));
    request.SetBody(std::move(body));
    if (!fixture.Match(request)) {
      TRY(fixture.Add(request, response));
    }
    return response;
  }

 private:
  const std::function<bool()> enabled;
  const http::Sender proxied;
  fixture::Fixture fixture;
};

}  // namespace

http::Sender NewHTTPLogger(std::string_view pluginID, http::Sender next, Options options) {
  if (options.Path.empty()) {
    options.Path = DefaultPath(pluginID);
  }
  if (!options.EnabledFn) {
    options.EnabledFn = IsEnabledByEnvironment;
  }
  return std::make_shared<HTTPLogger>(std::move(next), std::move(options));
}

}  // namespace lumeris::experimental::http_logger
