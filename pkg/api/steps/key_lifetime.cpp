/*
 * Checks a requested key lifetime in seconds against the configured maximum and answers 400 when
 * it does not fit.
 */
#include "pkg/api/steps/key_lifetime.h"

#include "pkg/setting/cfg.h"

namespace lumeris::api {

response::OrAnswer<> CheckKeyLifetime(const setting::Cfg& cfg, int64_t secondsToLive) {
  constexpr int64_t unlimited = -1;
  const int64_t limit = cfg.ApiKeyMaxSecondsToLive;
  if (limit == unlimited) {
    return {};
  }
  // Under a limit, zero needs a refusal of its own, since it would pass the comparison below.
  if (secondsToLive == 0) {
    return response::Error(http::StatusBadRequest, "Number of seconds before expiration should be set");
  }
  if (secondsToLive > limit) {
    return response::Error(http::StatusBadRequest,
                           "Number of seconds before expiration is greater than the global limit");
  }
  return {};
}

}  // namespace lumeris::api
