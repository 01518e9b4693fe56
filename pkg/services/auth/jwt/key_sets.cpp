/*
 * Supplies the keys that may verify a token, from a list fixed at the start or from a URL. The URL
 * source looks in the remote cache first and fetches when nothing is kept there; when the kept set
 * lacks the wanted ID, it asks the provider again, but at most once a minute. The cache holds the
 * document as it came, so it is parsed anew on each use.
 */
#include "pkg/services/auth/jwt/key_sets.h"

#include <algorithm>

#include "base/http/server.h"
#include "base/oauth2/endpoint.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/tasks/mutex.h"
#include "base/text/bytes.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/redaction.h"

namespace lumeris::jwt {
namespace {

using Keys = std::vector<jose::Key>;

constexpr Duration ShortestRenewalInterval = 1min;

// Matches the ID exactly, so an empty ID finds just the keys without one. Duplicates are kept,
// since the caller tries one after the other.
Keys WithID(const Keys& keys, std::string_view id) {
  Keys matching;
  std::ranges::copy_if(keys, std::back_inserter(matching), [&](const jose::Key& key) { return key.ID() == id; });
  return matching;
}

class KeySetJWKS final : public KeySet {
 public:
  explicit KeySetJWKS(Keys keys) : keys(std::move(keys)) {}

  Result<Keys> Key(const Context&, std::string_view id) const override { return WithID(keys, id); }

 private:
  const Keys keys;
};

class KeySetHTTP final : public KeySet {
 public:
  KeySetHTTP(const setting::Cfg& cfg, remotecache::RemoteCache& cache, const tasks::Clock& clock,
             http::Sender transport)
      : url(cfg.JWTAuthJWKSetURL),
        client{.Transport = std::move(transport), .Timeout = oauth2::RequestTimeout},
        cache(cache),
        clock(clock),
        cacheKey("auth-jwt:jwk-" + url),
        cacheExpiration(cfg.JWTAuthCacheTTL) {}

  // With a cache lifetime of zero nothing is kept, so each call fetches and RenewedKey isn't
  // reached.
  Result<Keys> Key(const Context& ctx, std::string_view id) const override {
    const std::optional<Keys> kept = TRY(KeptKeys(ctx));
    if (!kept) {
      return WithID(TRY(FetchKeys(ctx)), id);
    }
    Keys found = WithID(*kept, id);
    return found.empty() ? RenewedKey(ctx, id) : found;
  }

 private:
  // No value means that nothing is kept, while an empty list is a kept set without keys. A failing
  // cache counts as a miss, but a kept document that can't be parsed is an error.
  Result<std::optional<Keys>> KeptKeys(const Context& ctx) const {
    if (cacheExpiration > Duration::zero()) {
      if (const Result<Bytes> cached = cache.Get<Bytes>(ctx, cacheKey)) {
        return std::optional(TRY(jose::Key::FromJWKSet(AsText(*cached))));
      }
    }
    return std::nullopt;
  }

  /// The provider may have a new key since. But anybody can name one that there is not, so it is rarely asked.
  Result<Keys> RenewedKey(const Context& ctx, std::string_view id) const {
    // Callers that waited here find nextRenewal moved on and take from the cache what the first of
    // them fetched.
    const auto lock = TRY(renewing.Lock(ctx));
    if (clock.Monotonic() >= nextRenewal) {
      // Set before the request, so a failed one also uses up the minute and an unreachable
      // provider isn't asked again for each token.
      nextRenewal = clock.Monotonic() + ShortestRenewalInterval;
      // Others wait for the answer, so it doesn't end with this caller.
      if (const Result<Keys> renewed = FetchKeys(http::DetachedScope(ctx))) {
        return WithID(*renewed, id);
      } else {
        logger.Warn("The key set can't be renewed, keeping the old one", "url", setting::RedactedValue("url", url),
                    "error", renewed.Err());
      }
    }
    return WithID(TRY(KeptKeys(ctx)).value_or(Keys()), id);
  }

  Result<Keys> FetchKeys(const Context& ctx) const {
    const std::string document = TRY(Fetch(ctx));
    Keys keys = TRY(jose::Key::FromJWKSet(document));
    // Stored only after parsing, so a document that is no key set doesn't stay in the cache for
    // the whole lifetime.
    if (cacheExpiration > Duration::zero()) {
      TRY(cache.Set(ctx, cacheKey, ToBytes(document), cacheExpiration));
    }
    return keys;
  }

  Result<std::string> Fetch(const Context& ctx) const {
    logger.Debug("Getting key set from endpoint", "url", setting::RedactedValue("url", url));
    const http::Response response = TRY(client.Get(ctx, url));
    if (response.StatusCode / 100 != 2) {
      return errors::Format("the key set endpoint answered with status %d", response.StatusCode);
    }
    return io::ReadAll(*response.Body, oauth2::MaxAnswerSize);
  }

  // Has to stay above cacheKey, which is built from it: members are initialised in the order of
  // their declaration.
  const std::string url;
  const log::Logger logger = log::New("auth.jwt");
  const http::Client client;
  remotecache::RemoteCache& cache;
  const tasks::Clock& clock;
  const std::string cacheKey;
  const Duration cacheExpiration;
  mutable tasks::Mutex renewing;
  // Read and changed just while renewing is held.
  mutable Instant nextRenewal{};
};

}  // namespace

std::unique_ptr<KeySet> FixedKeySet(Keys keys) {
  return std::make_unique<KeySetJWKS>(std::move(keys));
}

Result<std::unique_ptr<KeySet>> ConfiguredKeySet(const setting::Cfg& cfg, remotecache::RemoteCache& cache,
                                                 const tasks::Clock& clock, http::Sender transport) {
  // Each setting that is filled in counts as 1, so key_file together with jwk_set_url gives 2 and
  // is refused.
  const int sources = !cfg.JWTAuthKeyFile.empty() + !cfg.JWTAuthJWKSetFile.empty() + !cfg.JWTAuthJWKSetURL.empty();
  if (sources == 0) {
    return errors::New("key set for jwt verification is not configured");
  }
  if (sources > 1) {
    return errors::New(
        "key set configuration is ambiguous: you should set either key_file, jwk_set_file or jwk_set_url");
  }
  if (!cfg.JWTAuthKeyFile.empty()) {
    const jose::Key key = TRY(jose::Key::FromPEM(TRY(os::ReadFile(cfg.JWTAuthKeyFile))));
    return FixedKeySet({key});
  }
  if (!cfg.JWTAuthJWKSetFile.empty()) {
    return FixedKeySet(TRY(jose::Key::FromJWKSet(TRY(os::ReadFile(cfg.JWTAuthJWKSetFile)))));
  }
  if (TRY(setting::ParseURL(cfg.JWTAuthJWKSetURL)).Scheme != "https") {
    return errors::New("jwt_set_url must have https scheme");
  }
  return std::make_unique<KeySetHTTP>(cfg, cache, clock, std::move(transport));
}

}  // namespace lumeris::jwt
