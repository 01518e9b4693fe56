/*
 * Builds the middlewares for tracing, the user agent, response limits, redirect checks, SigV4
 * signing and logging of outgoing requests. Each returns a name and a function that wraps the next
 * sender for one client. Several of those functions return `next` unchanged when their setting is
 * off, so the choice is made once per client and not per request. `SendTraced` and
 * `SendAndValidateRedirect` do the work around the inner call, and the plugin settings are judged
 * by `WantsLogging` in both places that need them.
 */
#include "pkg/infra/httpclient/httpclientprovider/middleware.h"

#include <algorithm>

#include "base/ini/ini.h"
#include "pkg/infra/httpclient/readers.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/models/validations.h"
#include "plugin-sdk/aws/sigv4/sigv4.h"
#include "plugin-sdk/experimental/http_logger/http_logger.h"

namespace lumeris::httpclientprovider {
namespace {

using backend::httpclient::SecretHeaders;
using httpclient::Middleware;
using httpclient::Options;
using Texts = std::map<std::string, std::string>;

constexpr ContextKey<bool> SecretQueryKey;

std::string ShownURL(const http::Request& request) {
  url::URL shown = request.URL;
  // The presence of the key is what counts, not its value. Clearing the query on a copy leaves the
  // request to be sent with it.
  if (request.Context.Value(SecretQueryKey) != nullptr) {
    shown.RawQuery.clear();
  }
  return shown.Redacted();
}

void DescribeResponse(tracing::Span& span, const http::Response& response) {
  // A length of 0 or less is left out of the span.
  if (response.ContentLength > 0) {
    span.SetAttributes("http.content_length", response.ContentLength);
  }
  span.SetAttributes("http.status_code", int64_t{response.StatusCode});
  // From 400 on the span is marked as failed, so a 404 is an error here and a 302 is not, although
  // both are successful round trips for the caller.
  if (response.StatusCode >= http::StatusBadRequest) {
    span.SetStatus(tracing::StatusCode::Error, text::Format("error with HTTP status code %d", response.StatusCode));
  }
}

Result<http::Response> SendTraced(tracing::Tracer& tracer, const Texts& labels, http::RoundTripper& next,
                                  http::Request request) {
  const tracing::ScopedSpan span =
      tracer.Start(request.Context, "HTTP Outgoing Request", {.Kind = tracing::SpanKind::Client});
  // Has to precede the injection and the sending, so that both work with the context of the new
  // span and not with its parent's.
  request.Context = span.Context();
  if (span->IsRecording()) {
    for (const auto& [key, value] : labels) {
      span->SetAttributes(key, value);
    }
    // The URL and method are read before the request is moved into the next sender.
    span->SetAttributes("http.url", ShownURL(request));
    span->SetAttributes("http.method", request.Method);
  }
  // Stands outside the check above, so the trace context is passed on even when this span is not
  // recorded.
  tracer.Inject(request.Context, request.Header, *span);

  Result<http::Response> response = next.RoundTrip(std::move(request));
  if (response) {
    DescribeResponse(*span, *response);
  } else {
    span->RecordError(response.Err());
  }
  return response;
}

Result<http::Response> SendAndValidateRedirect(const models::PluginRequestValidator& validator,
                                               http::RoundTripper& next, http::Request request) {
  // Kept because the request is moved away, while a relative "Location" such as "/login" has to be
  // resolved against its URL.
  const url::URL requested = request.URL;
  http::Response response = TRY(next.RoundTrip(std::move(request)));
  if (response.StatusCode >= http::StatusMultipleChoices && response.StatusCode < http::StatusBadRequest) {
    // A response without a location, such as a 304, passes. One that cannot be parsed is an error.
    if (const std::optional<url::URL> location = TRY(http::Location(response, requested))) {
      // A refused target replaces the response with an error, so the caller gets no redirect to
      // follow.
      TRY(validator.Validate(location->String(), nullptr));
    }
  }
  return response;
}

http::Sender Signing(const backend::httpclient::SigV4Config& options, http::Sender next, sigv4::Opts opts) {
  sigv4::Config config{.AuthType = options.AuthType,
                       .Profile = options.Profile,
                       .Service = options.Service,
                       .AccessKey = options.AccessKey,
                       .SecretKey = options.SecretKey,
                       .AssumeRoleARN = options.AssumeRoleARN,
                       .ExternalID = options.ExternalID,
                       .Region = options.Region};
  const Result<http::Sender> signing = sigv4::New(std::move(config), std::move(next), std::move(opts));
  if (signing) {
    return *signing;
  }
  // Wrapping a sender leaves no way to report an error, so the failure is kept and becomes the
  // answer to each request. Nothing is sent unsigned.
  const Error failure = errors::Format("invalid SigV4 configuration: %w", signing.Err());
  return http::RoundTripperFunc([failure](const http::Request&) { return failure; });
}

// A missing key reads like an empty value.
std::string ValueOf(const Texts& texts, const std::string& key) {
  const auto entry = texts.find(key);
  return entry != texts.end() ? entry->second : "";
}

bool WantsLogging(const setting::PluginSettings::value_type& plugin) {
  return ini::BareWord(ValueOf(plugin.second, "har_log_enabled")) == "true";
}

}  // namespace

Context WithSecretQuery(const Context& ctx) {
  // The mark travels with the context to `ShownURL`, which then leaves the query out of the span.
  return ctx.With(SecretQueryKey, true);
}

Middleware TracingMiddleware(tracing::Tracer& tracer) {
  const auto create = [&tracer](const Options& options, http::Sender next) {
    // The tracer is held by reference and must outlive the clients, while the labels are copied.
    return http::RoundTripperFunc([&tracer, labels = options.Labels, next](http::Request request) {
      return SendTraced(tracer, labels, *next, std::move(request));
    });
  };
  return {"tracing", create};
}

Middleware SetUserAgentMiddleware(std::string userAgent) {
  const auto create = [userAgent = std::move(userAgent)](const Options&, http::Sender next) {
    if (userAgent.empty()) {
      return next;
    }
    return http::RoundTripperFunc([userAgent, next](http::Request request) {
      // An agent that the request already names is kept.
      if (request.Header.Get("User-Agent").empty()) {
        request.Header.Set("User-Agent", userAgent);
      }
      return next->RoundTrip(std::move(request));
    });
  };
  return {"user-agent", create};
}

Middleware ResponseLimitMiddleware(int64_t limit) {
  const auto create = [limit](const Options&, http::Sender next) {
    // A limit of 0 or less means no limit.
    if (limit <= 0) {
      return next;
    }
    return http::RoundTripperFunc([limit, next](http::Request request) {
      Result<http::Response> response = next->RoundTrip(std::move(request));
      // Errors and responses without a body pass through. So does a 101, after which the
      // connection carries another protocol and no body to limit.
      if (response && response->Body && response->StatusCode != http::StatusSwitchingProtocols) {
        response->Body = httpclient::MaxBytesReader(std::move(response->Body), limit);
      }
      return response;
    });
  };
  return {"response-limit", create};
}

Middleware RedirectLimitMiddleware(const models::PluginRequestValidator& validator) {
  const auto create = [&validator](const Options&, http::Sender next) {
    // The validator is held by reference too, so it must outlive the clients.
    return http::RoundTripperFunc([&validator, next](http::Request request) {
      return SendAndValidateRedirect(validator, *next, std::move(request));
    });
  };
  return {"host-redirect-validation", create};
}

Middleware SigV4Middleware(bool verboseLogging) {
  const auto create = [verboseLogging](const Options& options, http::Sender next) {
    // Clients without a signing configuration are left unsigned.
    if (!options.SigV4) {
      return next;
    }
    return Signing(*options.SigV4, next, {.VerboseMode = verboseLogging, .SecretHeaders = SecretHeaders(options)});
  };
  return {"sigv4", create};
}

Middleware HTTPLoggerMiddleware(setting::PluginSettings plugins) {
  // Thinned out once, so that below the mere presence of a plugin type means that its requests are
  // to be logged.
  std::erase_if(plugins, [](const auto& plugin) { return !WantsLogging(plugin); });
  const auto create = [logged = std::move(plugins)](const Options& options, http::Sender next) {
    const auto type = options.Labels.find("datasource_type");
    if (type == options.Labels.end() || !logged.contains(type->second)) {
      return next;
    }
    const std::string path = ValueOf(logged.at(type->second), "har_log_path");
    // The logger's own switch is fixed to on, since clients that should not log have left above.
    return experimental::http_logger::NewHTTPLogger(
        type->second, next, {.Path = path, .EnabledFn = [] { return true; }, .SecretHeaders = SecretHeaders(options)});
  };
  return {"http-logger", create};
}

bool HTTPLoggingEnabled(const setting::PluginSettings& plugins) {
  // True exactly when the middleware above would keep at least one plugin of the same settings.
  return std::ranges::any_of(plugins, WantsLogging);
}

}  // namespace lumeris::httpclientprovider
