/*
 * Fetches temporary credentials from the instance's metadata service, from a container's
 * credentials service, or from AWS's token service. The first two are asked over a local client
 * without a proxy and answer in JSON; the token service gets a posted form and answers in XML.
 * Both formats end in `Issued`, which decides whether an answer counts as credentials. Nothing is
 * kept between calls: environment, token files and services are read anew each time, so reuse and
 * renewal are left to the caller.
 */
#include "plugin-sdk/aws/sigv4/services.h"

#include <algorithm>

#include "base/http/client.h"
#include "base/http/transport.h"
#include "base/json/json.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/xml/xml.h"

namespace lumeris::sigv4 {
namespace {

// 1,048,576 bytes: the limit handed to `ReadAll` for an answer, the token service's error texts
// included.
constexpr size_t MaxAnswerSize = size_t{1} << 20;
// Fifteen minutes, the shortest session that STS grants. It is text because it goes into the form
// as it is.
constexpr std::string_view SessionSeconds = "900";

/// For the services on the machine's own link, which answer at once or aren't there, and which no proxy can reach.
http::Client LocalClient() {
  // An unfollowed redirect comes back with its own status, which `Fetch` reports as an error, so
  // tokens in the header stay with the address that was asked.
  return {.Transport = http::NewTransport({.Proxy = nullptr}), .Timeout = 2s, .FollowRedirects = false};
}

// Returns the body of a 200 answer; any other status is an error. That error shows method, URL and
// status but not the header, where callers put their tokens.
Result<std::string> Fetch(const http::Client& client, const Context& ctx, std::string_view method, std::string_view url,
                          http::Header header) {
  http::Request request = TRY(http::NewRequest(ctx, method, url));
  request.Header = std::move(header);
  const http::Response response = TRY(client.Do(std::move(request)));
  if (response.StatusCode != http::StatusOK) {
    return errors::Format("%s %q: %s", method, url, response.Status);
  }
  return io::ReadAll(*response.Body, MaxAnswerSize);
}

// The last step for JSON and XML alike. The keys are checked before the time, so an answer without
// any of the members fails with "holds no credentials" and not with a complaint about an empty
// date. An empty session token is let through, a missing or malformed expiration is not. The texts
// are copied, so the result doesn't depend on the parsed answer.
Result<Credentials> Issued(std::string_view accessKey, std::string_view secretKey, std::string_view sessionToken,
                           std::string_view expiration) {
  if (accessKey.empty() || secretKey.empty()) {
    return errors::New("the answer holds no credentials");
  }
  const Time expires = TRY(Time::Parse(layouts::RFC3339, expiration));
  return Credentials{std::string(accessKey), std::string(secretKey), std::string(sessionToken), expires};
}

// A member that yields no string counts as empty and is left for `Issued` to judge. The session
// token is called "Token" here, but "SessionToken" in the token service's XML.
Result<Credentials> IssuedAsJSON(std::string_view answer) {
  const auto document = TRY(json::Unmarshal<json::Value>(answer));
  const auto member = [&](std::string_view key) { return document[key].AsString().value_or(""); };
  return Issued(member("AccessKeyId"), member("SecretAccessKey"), member("Token"), member("Expiration"));
}

// Takes up to three requests: a PUT for a session, a GET for the role's name and a GET for that
// role's credentials.
Result<Credentials> AskInstance(const Context& ctx) {
  if (text::AsciiEqualFold(os::GetEnv("AWS_EC2_METADATA_DISABLED"), "true")) {
    return errors::New("the metadata service is switched off by AWS_EC2_METADATA_DISABLED");
  }
  // One closing slash is cut off, because the paths added below begin with their own.
  const std::string configured = os::GetEnv("AWS_EC2_METADATA_SERVICE_ENDPOINT");
  const std::string base(configured.empty() ? "http://169.254.169.254" : text::TrimSuffix(configured, "/"));
  const http::Client client = LocalClient();

  // Older instances, and containers too many hops away, get no session and are served without.
  http::Header session;
  // The session is used for the two GETs below and then dropped. With 2 s at most for each
  // request, 60 s is ample.
  const http::Header lifetime{{"X-Aws-Ec2-Metadata-Token-Ttl-Seconds", "60"}};
  // An error here is dropped and `session` stays empty; if the service can't be reached at all,
  // the GET for the roles reports it.
  if (const Result<std::string> token = Fetch(client, ctx, "PUT", base + "/latest/api/token", lifetime)) {
    session.Set("X-Aws-Ec2-Metadata-Token", *token);
  }
  const std::string roles = base + "/latest/meta-data/iam/security-credentials/";
  const std::string names = TRY(Fetch(client, ctx, "GET", roles, session));
  // Takes the first line alone: "app\nother" gives "app". `role` is a view into `names`, which
  // must live as long.
  const std::string_view role = text::TrimSpace(text::Cut(names, "\n").Before);
  if (role.empty()) {
    return errors::New("the instance has no role");
  }
  return IssuedAsJSON(TRY(Fetch(client, ctx, "GET", roles + url::PathEscape(role), session)));
}

// The relative URI wins when both variables are set, and has to begin with a slash, since it is
// appended to a bare host. Empty when neither is set, which `RunsInContainer` relies on.
std::string ContainerURL() {
  const std::string relative = os::GetEnv("AWS_CONTAINER_CREDENTIALS_RELATIVE_URI");
  return relative.empty() ? os::GetEnv("AWS_CONTAINER_CREDENTIALS_FULL_URI") : "http://169.254.170.2" + relative;
}

// The token file wins over the token variable, and if it can't be read the call fails without
// falling back. Reading it on each call picks up a token that was replaced meanwhile.
Result<Credentials> AskContainer(const Context& ctx) {
  std::string token = os::GetEnv("AWS_CONTAINER_AUTHORIZATION_TOKEN");
  if (const std::string file = os::GetEnv("AWS_CONTAINER_AUTHORIZATION_TOKEN_FILE"); !file.empty()) {
    token = TRY(os::ReadFile(file));
  }
  http::Header header;
  if (!token.empty()) {
    // A file often ends in a line break, which a header value can't hold.
    header.Set("Authorization", text::TrimSpace(token));
  }
  return IssuedAsJSON(TRY(Fetch(LocalClient(), ctx, "GET", ContainerURL(), header)));
}

/// The text of the first element of that name, wherever it lies: each action wraps its answer in elements of its own.
std::string_view ElementText(const xml::Element& answer, std::string_view name) {
  // A missing element reads as empty: `Issued` then refuses the keys, and an error message merely
  // shows a blank. The result may point into `answer`, which must outlive it.
  const xml::Element* element = answer.Find(name);
  return element == nullptr ? "" : text::TrimSpace(element->Text);
}

// The region is checked first, so a bad one fails even when the endpoint is configured. An empty
// region passes the check and leads to the global service; one such as "cn-north-1" gets the
// ending ".com.cn".
Result<std::string> TokenServiceURL(std::string_view region) {
  // The region is the data source's to choose, and must not lead the server's credentials to another host.
  if (!std::ranges::all_of(region, [](char byte) { return text::IsAsciiAlphanumeric(byte) || byte == '-'; })) {
    return errors::Format("invalid region %q", region);
  }
  if (std::string configured = os::GetEnv("AWS_ENDPOINT_URL_STS"); !configured.empty()) {
    return configured;
  }
  if (region.empty()) {
    return "https://sts.amazonaws.com/";
  }
  return text::Format("https://sts.%s.amazonaws.com%s/", region, region.starts_with("cn-") ? ".cn" : "");
}

/// Signs the call when there are credentials to sign with.
Result<Credentials> AskTokenService(const Context& ctx, url::Values call, std::string_view region,
                                    const Credentials* caller) {
  // One reading of the clock serves both the default session name and the signature.
  const Time now = tasks::Clock::System().Now();
  call.Set("Version", "2011-06-15");
  // `AssumeRole` gives no name and the web identity call may give an empty one; the current
  // nanoseconds stand in for either.
  if (call.Get("RoleSessionName").empty()) {
    call.Set("RoleSessionName", text::FormatInt(now.UnixNano()));
  }
  // Encoded after the last `Set`, and used both as the body and as the text that `Sign` hashes.
  // The two must stay identical, or the service refuses the signature.
  const std::string form = call.Encode();

  const std::string url = TRY(TokenServiceURL(region));
  http::Request request = TRY(http::NewRequest(ctx, "POST", url, form));
  request.Header.Set("Content-Type", "application/x-www-form-urlencoded; charset=utf-8");
  if (caller != nullptr) {
    // A signature needs a region even for the global service, which goes by "us-east-1". The
    // content type is set before this, since `Sign` covers the fields it finds.
    const Scope scope{.Service = "sts", .Region = std::string(region.empty() ? "us-east-1" : region), .At = now};
    TRY(Sign(request, form, *caller, scope));
  }

  const http::Client client{.Timeout = 30s, .FollowRedirects = false};
  const http::Response response = TRY(client.Do(std::move(request)));
  // A body that isn't XML, such as a gateway's error page, becomes an empty element. The status is
  // then still reported below, and a 200 without credentials fails in `Issued`.
  const xml::Element answer = xml::Parse(TRY(io::ReadAll(*response.Body, MaxAnswerSize))).Or({});
  const auto element = [&](std::string_view name) { return ElementText(answer, name); };
  if (response.StatusCode != http::StatusOK) {
    return errors::Format("%s: %s: %s", response.Status, element("Code"), element("Message"));
  }
  return Issued(element("AccessKeyId"), element("SecretAccessKey"), element("SessionToken"), element("Expiration"));
}

}  // namespace

Result<Credentials> FetchInstanceRole(const Context& ctx) {
  return TRY_OR(AskInstance(ctx), errors::Format("failed to get the credentials of the instance's role: %w", error));
}

// Makes no request: true means that `AskContainer` has a URL to ask, not that the service answers.
bool RunsInContainer() {
  return !ContainerURL().empty();
}

Result<Credentials> FetchContainerRole(const Context& ctx) {
  return TRY_OR(AskContainer(ctx), errors::Format("failed to get the credentials of the container's role: %w", error));
}

// `own` signs the call. The form has no session name, so `AskTokenService` fills one in.
Result<Credentials> AssumeRole(const Context& ctx, const Credentials& own, std::string_view roleARN,
                               std::string_view region) {
  const url::Values call{{"Action", "AssumeRole"}, {"RoleArn", roleARN}, {"DurationSeconds", SessionSeconds}};
  return TRY_OR(AskTokenService(ctx, call, region, &own),
                errors::Format("failed to assume the role %q: %w", roleARN, error));
}

// The token in the form proves who is calling, so the request goes unsigned. The file is read on
// each call, and an error in reading it is returned without the prefix about the role.
Result<Credentials> AssumeRoleWithWebIdentity(const Context& ctx, std::string_view tokenFile, std::string_view roleARN,
                                              std::string_view region) {
  const std::string token = TRY(os::ReadFile(tokenFile));
  const std::string sessionName = os::GetEnv("AWS_ROLE_SESSION_NAME");
  const url::Values call{{"Action", "AssumeRoleWithWebIdentity"},
                         {"RoleArn", roleARN},
                         {"RoleSessionName", sessionName},
                         {"WebIdentityToken", text::TrimSpace(token)}};
  return TRY_OR(AskTokenService(ctx, call, region, nullptr),
                errors::Format("failed to assume the role %q with a web identity: %w", roleARN, error));
}

}  // namespace lumeris::sigv4
