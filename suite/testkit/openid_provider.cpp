/*
 * Runs an OpenID provider as a node process and plays the browser that signs in to it. The
 * constructor writes certificates to a folder, Start passes that folder, the two ports and the
 * client's registration to the script, and SetAccount adds accounts as files there. SignIn talks
 * to the browser port, so it needs a started provider.
 */
#include "suite/testkit/openid_provider.h"

#include <map>

#include "base/http/client.h"
#include "base/http/cookie.h"
#include "base/json/json.h"
#include "base/net/testkit/certificates.h"
#include "base/text/strings.h"

namespace lumeris::suite::testkit {

OpenIDProvider::OpenIDProvider() {
  const net::testkit::Authority authority;
  Folder.Write("root.crt", authority.Root());
  for (const std::string owner : {"server", "client"}) {
    const net::testkit::Credentials credentials = authority.Issue();
    Folder.Write(owner + ".crt", credentials.Certificate);
    Folder.Write(owner + ".key", credentials.Key);
  }
}

void OpenIDProvider::Start(const Client& client) {
  const json::Value registration = json::Value::Object({{"client_id", client.ClientID},
                                                        {"client_secret", ClientSecret},
                                                        {"redirect_uris", json::Value::Array({client.RedirectURI})},
                                                        {"token_endpoint_auth_method", client.AuthMethod},
                                                        {"insists_on_pkce", client.InsistsOnPKCE}});
  // The script's path is relative, so tests must run in the directory that holds "suite". On a
  // second Start, emplace destroys the earlier process object before it makes the new one.
  process.emplace(lumeris::testkit::Command{.Arguments = {"node", "suite/testkit/openid_provider.mjs", Folder.Path(),
                                                          browserPort, serverPort, MUST(json::Marshal(registration))}});
  // Without this wait, a first request could come before the provider listens.
  process->AwaitOutput("ready for requests");
}

void OpenIDProvider::SetAccount(std::string_view subject, std::string_view claims) const {
  Folder.Write(text::Concat("account-", subject), claims);
}

std::string OpenIDProvider::SignIn(std::string_view authorizationURL, std::string_view subject) const {
  // Carries the session from one visit to the next. Only names and values are kept, so a later
  // cookie replaces an earlier one of the same name.
  std::map<std::string, std::string> cookies;
  const auto visit = [&](std::string_view method, std::string_view target, std::string form = "") {
    const std::string url = text::Concat(target.starts_with('/') ? BrowserURL() : "", target);
    http::Request request = MUST(http::NewRequest({}, method, url, std::move(form)));
    request.Header.Set("Content-Type", "application/x-www-form-urlencoded");
    for (const auto& [name, value] : cookies) {
      http::AddCookie(request.Header, name, value);
    }
    // Redirects are not followed here, since the last one leads to the client's own address, which
    // need not answer.
    const http::Response response = MUST(http::Client{.FollowRedirects = false}.Do(std::move(request)));
    for (const http::Cookie& cookie : http::ReadSetCookies(response.Header)) {
      cookies[cookie.Name] = cookie.Value;
    }
    if (!response.Header.Has("Location")) {
      errors::Fail("expected a redirect, got %d: %s", response.StatusCode, MUST(io::ReadAll(*response.Body)));
    }
    return std::string(response.Header.Get("Location"));
  };
  std::string next = visit("GET", authorizationURL);
  // Each form is posted to where the last redirect pointed. The GET after it resumes the
  // authorization, which leads to the next form or, after consent, back to the client. With the
  // first visit that makes five requests.
  for (const std::string& form :
       {text::Concat("prompt=login&password=any&login=", subject), std::string("prompt=consent")}) {
    next = visit("GET", visit("POST", next, form));
  }
  return next;
}

}  // namespace lumeris::suite::testkit
