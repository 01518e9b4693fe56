/*
 * Builds the router through which a signed-in browser reaches the APIs of other servers. A call to
 * an API passes through sign-in, which yields an access token, then through the resolver, which
 * turns the API type and id into a base address and headers, and then through TargetURL and a
 * reverse proxy. Each step hands its result to the next, and the first one that fails has its
 * answer written and ends the request. The handlers keep no state of their own and share the
 * sign-in, resolver, transports and log that are passed in.
 */
#include "proxy/forwarding/router.h"

#include "base/http/client.h"
#include "base/http/proxy/reverse_proxy.h"
#include "proxy/answers/answers.h"
#include "proxy/answers/defined_error.h"
#include "proxy/forwarding/target_url.h"

namespace lumeris::forwarding {
namespace {

using answers::ErrorID;
using restserver::Variables;

// Expects an error that carries a DefinedError, whose ID picks the status: a fault of the access
// token gives 401, an unknown type, id or instance gives 404. Any other ID becomes 500, so a new
// ErrorID needs a case here if it is to be told apart.
int StatusOf(const Error& error) {
  switch (error.As<answers::DefinedError>()->ID) {
    case ErrorID::AccessTokenNotSetError:
    case ErrorID::InvalidAccessTokenError:
      return http::StatusUnauthorized;
    case ErrorID::UnknownAPITypeError:
    case ErrorID::InvalidAPIIdError:
    case ErrorID::APIInstanceNotFoundError:
      return http::StatusNotFound;
    default:
      return http::StatusInternalServerError;
  }
}

/// The answer's head is logged when it arrives, and nothing after it.
void Forward(http::ResponseWriter& writer, const http::Request& request, const url::URL& target,
             const resolver::APIAccessInfo& access, const http::Sender& transport, const linelog::LineWriter& log) {
  // The handlers capture the arguments by reference, which holds because the proxy is a local that
  // serves the request before this function returns.
  const http::ReverseProxy proxy{
      .Director =
          [&](http::Request& outgoing) {
            // The session cookie belongs to this proxy and must not reach the target. The whole
            // header goes, so other cookies of the browser are not forwarded either.
            outgoing.Header.Del("Cookie");
            outgoing.URL = target;
            // Set comes after the browser's headers are in place, so the resolver's value wins
            // over one of the same name that the browser sent.
            for (const auto& [name, value] : access.AuthHeaders) {
              outgoing.Header.Set(name, value);
            }
            return http::Direction::Forward;
          },
      .Transport = transport,
      .ModifyResponse = [&](const http::Response& response) -> Result<> {
        answers::LogHttp(log, response.StatusCode, request);
        return {};
      },
      .ErrorHandler =
          [&](http::ResponseWriter& writer, const http::Request& outgoing, const Error& error) {
            // Method and address are added here because the bare error need not say which call
            // failed; the address is logged in its redacted form.
            const std::string failure = http::RequestError{outgoing.Method, outgoing.URL.Redacted(), error}.Text();
            answers::AbortIfGone(log, request.Context, failure);
            log.Write(linelog::Level::Error, failure);
            answers::ErrorResponse(log, writer, outgoing, http::StatusInternalServerError, error);
          },
      .ErrorLog = [](std::string_view) {},
  };
  proxy.ServeHTTP(writer, request);
}

void ReplyNotFound(const linelog::LineWriter& log, http::ResponseWriter& writer, http::Request& request) {
  http::ReplyNotFound(writer, request);
  answers::LogHttp(log, http::StatusNotFound, request);
}

}  // namespace

// The handlers are copied into the router, but what they capture is only this function's reference
// parameters. Capturing a local variable by reference here would leave it dangling once the router
// is returned.
restserver::Router NewRouter(oidc::SignIn& signIn, const resolver::Resolver& resolver,
                             const transport::Transports& transports, const linelog::LineWriter& log) {
  const auto callback = [&](http::ResponseWriter& writer, http::Request& request, Variables) {
    // On success the callback has already written its redirect. On failure it has written nothing,
    // so the error answer is made here, with 401 whatever the cause.
    if (const Result<> outcome = signIn.Callback(writer, request); !outcome) {
      log.Write(linelog::Level::Error, outcome.Err().Text());
      answers::ErrorResponse(log, writer, request, http::StatusUnauthorized, outcome.Err());
    }
  };
  const auto logout = [&](http::ResponseWriter& writer, http::Request& request, Variables) {
    signIn.Logout(writer, request);
  };
  const auto forward = [&](http::ResponseWriter& writer, http::Request& request, Variables variables) {
    const std::optional<std::string> accessToken = signIn.Authenticate(writer, request);
    // No token means that Authenticate has already answered, with a redirect or an error, so
    // nothing more may be written.
    if (!accessToken) {
      return;
    }
    // The variables stand in the order of the route's pattern: for "/v1/x/7/a/b" they are "x", "7"
    // and "a/b".
    const Result<resolver::APIAccessInfo> access =
        resolver.ResolveAPI(request.Context, variables[0], variables[1], *accessToken);
    if (!access) {
      answers::AbortIfGone(log, request.Context, access.Err().Text());
      log.Write(linelog::Level::Error, access.Err().Text());
      return answers::ErrorResponse(log, writer, request, StatusOf(access.Err()), access.Err());
    }
    const Result<url::URL> target = TargetURL(access->URL, variables[2], request.URL.RawQuery);
    if (!target) {
      return answers::ErrorResponse(log, writer, request, http::StatusInternalServerError, target.Err());
    }
    // The transport is chosen by the host of the final target, not by that of the incoming
    // request.
    Forward(writer, request, *target, *access, transports.For(target->Hostname()), log);
  };
  // "/v1/logout" cannot be taken for an API call, since that pattern needs both a type and an id
  // after "/v1".
  return restserver::Router({{"GET", answers::CallbackPath, callback},
                             {"GET", "/v1/logout", logout},
                             {"GET", "/v1/{apiType}/{id}/{path...}", forward}},
                            {.NotFound = [&log](http::ResponseWriter& writer,
                                                http::Request& request) { ReplyNotFound(log, writer, request); },
                             .MethodNotAllowed =
                                 [&log](http::ResponseWriter& writer, http::Request& request) {
                                   answers::ErrorResponse(log, writer, request, http::StatusMethodNotAllowed,
                                                          errors::New("405 method not allowed"));
                                 }});
}

}  // namespace lumeris::forwarding
