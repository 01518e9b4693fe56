/*
 * Checks a compact token in a fixed order: it is parsed, the keys with its ID are looked up, one
 * of them has to fit the signature, and only then are the claims read and held against the
 * expectations and the clock. The first step that fails ends the check with its error.
 * ProvideService settles the key source and the expectations once, from the settings.
 */
#include "pkg/services/auth/jwt/auth.h"

#include "base/jose/token.h"
#include "base/json/reader.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/auth/jwt/key_sets.h"
#include "pkg/services/auth/jwt/validation.h"
#include "pkg/setting/cfg.h"

namespace lumeris::jwt {
namespace {

class AuthService final : public models::JWTService {
 public:
  AuthService(Expectations expectations, std::unique_ptr<KeySet> keySet, const tasks::Clock& clock)
      : expectations(std::move(expectations)), keySet(std::move(keySet)), clock(clock) {}

  Result<models::JWTClaims> Verify(const Context& ctx, std::string_view compact) const override {
    logger.Debug("Parsing JSON Web Token");
    // Some issuers pad the parts.
    const jose::SignedToken token = TRY(jose::SignedToken::Parse(text::ReplaceAll(compact, "=", "")));
    models::JWTClaims claims = TRY(json::Parse(TRY(VerifiedPayload(ctx, token)), json::Numbers::Double));
    if (!claims.IsObject()) {
      return errors::New("the claims are no JSON object");
    }
    logger.Debug("Validating JSON Web Token claims");
    TRY(expectations.Validate(claims, clock.Now()));
    return claims;
  }

 private:
  Result<std::string_view> VerifiedPayload(const Context& ctx, const jose::SignedToken& token) const {
    const std::vector<jose::Key> keys = TRY(keySet->Key(ctx, token.KeyID()));
    if (keys.empty()) {
      return errors::New("no keys found");
    }
    logger.Debug("Trying to verify JSON Web Token using a key");
    // Several keys may share an ID, so they are tried in turn until one fits. The first is tried
    // outside the loop, which needs a result to look at; when none fits, the error of the last one
    // is returned.
    Result<std::string_view> payload = token.Verify(keys.front());
    for (size_t index = 1; !payload && index < keys.size(); ++index) {
      payload = token.Verify(keys[index]);
    }
    return payload;
  }

  const Expectations expectations;
  const std::unique_ptr<KeySet> keySet;
  const tasks::Clock& clock;
  const log::Logger logger = log::New("auth.jwt");
};

}  // namespace

Result<std::unique_ptr<models::JWTService>> ProvideService(const setting::Cfg& cfg, remotecache::RemoteCache& cache,
                                                           const tasks::Clock& clock, http::Sender transport) {
  if (!cfg.JWTAuthEnabled) {
    // Without any key each lookup comes back empty, so a token that parses ends in "no keys
    // found".
    return std::make_unique<AuthService>(Expectations(), FixedKeySet({}), clock);
  }
  Expectations expectations = TRY(Expectations::Parse(cfg.JWTAuthExpectClaims));
  std::unique_ptr<KeySet> keySet = TRY(ConfiguredKeySet(cfg, cache, clock, std::move(transport)));
  return std::make_unique<AuthService>(std::move(expectations), std::move(keySet), clock);
}

}  // namespace lumeris::jwt
