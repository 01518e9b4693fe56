/*
 * Reads, replaces and checks the server's banner, and reads the tags that go with it.
 */
#include "admin-tools/vorathvtrautogen/api_banner.h"

namespace lumeris::vorathvtrautogen {

// A banner that is switched off is sent without "enabled": Enabled false with Message "Hi" gives
// {"message":"Hi"}.
DESCRIBE(Banner, FIELD(Enabled, .json = "enabled,omitempty"), FIELD(Message, .json = "message,omitempty"));

DESCRIBE(BannerTags, FIELD(Tags, .json = "tags,omitempty"));

Result<restclient::Answer<Banner>> BannerApiService::GetBannerInfo(const Context& ctx) const {
  return client.Call<Banner>(ctx, {"GET", "/security/v1/banner"});
}

Result<restclient::Answer<BannerTags>> BannerApiService::GetBannerTags(const Context& ctx) const {
  return client.Call<BannerTags>(ctx, {"GET", "/security/v1/banner/tags"});
}

// Sends the whole banner, so to change only the message, read the current one first and keep its
// Enabled.
Result<http::Response> BannerApiService::PutBannerInfo(const Context& ctx, const Banner& banner) const {
  return client.Call(ctx, {"PUT", "/security/v1/banner", {400, 500}}, {.Body = banner});
}

// Takes the same body as PutBannerInfo but posts it to /validate, so a caller can try a banner
// before putting it in place.
Result<http::Response> BannerApiService::ValidateBannerInfo(const Context& ctx, const Banner& banner) const {
  return client.Call(ctx, {"POST", "/security/v1/banner/validate", {400, 500}}, {.Body = banner});
}

}  // namespace lumeris::vorathvtrautogen
