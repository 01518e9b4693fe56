/*
 * Learns from an issuer's discovery document how it signs, and checks identity tokens against
 * that. Discover yields the Provider whose key address and algorithms VerifyIdentityToken then
 * relies on. The latter fetches the key set, lets KeySet reuse the parsed keys if the text is
 * unchanged, and reads the claims only from a payload whose signature has been verified.
 */
#include "proxy/oidc/identity_token.h"

#include <algorithm>

#include "base/jose/token.h"
#include "base/json/json.h"
#include "base/text/strings.h"

namespace lumeris::oidc {
namespace {

// Bounds what is read of one body, at 64 MiB, so that a server cannot fill the memory.
constexpr size_t MaxDocumentSize = size_t{64} << 20;

Result<std::string> Fetch(const Context& ctx, const http::Client& via, std::string_view url) {
  const http::Response response = TRY(via.Get(ctx, url));
  if (response.StatusCode != http::StatusOK) {
    return errors::Format("%s answers %s", url, response.Status);
  }
  return TRY_OR(io::ReadAll(*response.Body, MaxDocumentSize), errors::Format("reading %s: %w", url, error));
}

/// A secret that both sides know proves nothing about who has signed, and "none" is no signature.
bool IsSignature(std::string_view algorithm) {
  return algorithm != "none" && !algorithm.starts_with("HS");
}

Result<std::string> VerifiedPayload(const jose::SignedToken& token, const std::vector<jose::Key>& keys) {
  // Ids only narrow the choice: a key is skipped when both sides have an id and these differ. A
  // key that fails to verify does not end the search, as several may qualify. The payload is
  // copied because Verify gives only a view.
  for (const jose::Key& key : keys) {
    if (token.KeyID().empty() || key.ID().empty() || token.KeyID() == key.ID()) {
      if (const Result<std::string_view> payload = token.Verify(key)) {
        return std::string(*payload);
      }
    }
  }
  return errors::New("no key of the issuer fits the signature");
}

// The "aud" claim may be a single string or a list of them, and either form is accepted.
bool IsFor(const json::Value& audiences, std::string_view client) {
  return audiences.AsString() == client ||
         std::ranges::any_of(audiences.Items(), [client](const json::Value& one) { return one.AsString() == client; });
}

}  // namespace

Result<Provider> Discover(const Context& ctx, const http::Client& via, std::string_view issuer) {
  const std::string url = text::Concat(text::TrimSuffix(issuer, "/"), "/.well-known/openid-configuration");
  const json::Value document =
      TRY_OR(json::Parse(TRY(Fetch(ctx, via, url))), errors::Format("reading %s: %w", url, error));
  Provider provider{.Issuer = std::string(document["issuer"].AsString().value_or("")),
                    .KeysURL = std::string(document["jwks_uri"].AsString().value_or(""))};
  if (provider.Issuer != issuer) {
    return errors::Format("the issuer is %q, but %q was expected", provider.Issuer, issuer);
  }
  const json::Value& listed = document["id_token_signing_alg_values_supported"];
  for (const json::Value& algorithm : listed.Items()) {
    if (const std::string name(algorithm.AsString().value_or("")); IsSignature(name)) {
      provider.Algorithms.push_back(name);
    }
  }
  // This asks whether the issuer listed anything, not whether anything was kept. A list of only
  // "none" and "HS256" leaves no algorithm, and every token is then refused.
  if (listed.Items().empty()) {
    provider.Algorithms = {"RS256"};
  }
  return provider;
}

Result<KeySet::Keys> KeySet::Read(std::string text) {
  const std::lock_guard lock(mutex);
  // If the new text does not parse, TRY returns before either member changes, so text and keys
  // always belong together. Callers share ownership of the keys, which therefore outlive a
  // replacement by another task.
  if (!lastKeys || text != lastText) {
    lastKeys = std::make_shared<const std::vector<jose::Key>>(TRY(jose::Key::FromJWKSet(text)));
    lastText = std::move(text);
  }
  return lastKeys;
}

Result<json::Value> VerifyIdentityToken(const Context& ctx, const http::Client& via, const Provider& provider,
                                        KeySet& keys, std::string_view audience, Time now, std::string_view token) {
  const jose::SignedToken signedToken = TRY(jose::SignedToken::Parse(token));
  // The token names its own algorithm, so it is held against the issuer's list before any key is
  // fetched or tried.
  if (std::ranges::count(provider.Algorithms, signedToken.Algorithm()) == 0) {
    return errors::Format("the issuer does not sign with %q", signedToken.Algorithm());
  }
  const KeySet::Keys present = TRY_OR(keys.Read(TRY(Fetch(ctx, via, provider.KeysURL))),
                                      errors::Format("reading %s: %w", provider.KeysURL, error));
  json::Value claims = TRY(json::Parse(TRY(VerifiedPayload(signedToken, *present))));
  if (claims["iss"].AsString() != provider.Issuer) {
    return errors::Format("the token is from the issuer %v", claims["iss"]);
  }
  if (!IsFor(claims["aud"], audience)) {
    return errors::Format("the token is for %v", claims["aud"]);
  }
  // A token is expired from the very second of "exp": with 1000 it passes at 999 and fails at
  // 1000. A missing "exp" counts as 0 and so as expired.
  if (static_cast<double>(now.Unix()) >= claims["exp"].AsDouble().value_or(0)) {
    return errors::New("the token has expired");
  }
  return claims;
}

}  // namespace lumeris::oidc
