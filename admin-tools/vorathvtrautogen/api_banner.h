/*
 * Declares the banner, its tags and the calls for both.
 */
#pragma once

#include <string>
#include <vector>

#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

// Enabled and Message are independent, so a banner that is off can still hold its text.
struct Banner {
  bool Enabled = false;
  std::string Message;
};
RECORD(Banner);

struct BannerTags {
  std::vector<std::string> Tags;
};
RECORD(BannerTags);

/// The banner that the server shows.
class BannerApiService {
 public:
  // The client is held by reference and must live longer than this object.
  explicit BannerApiService(const restclient::APIClient& client) : client(client) {}

  Result<restclient::Answer<Banner>> GetBannerInfo(const Context& ctx) const;
  Result<restclient::Answer<BannerTags>> GetBannerTags(const Context& ctx) const;
  Result<http::Response> PutBannerInfo(const Context& ctx, const Banner& banner) const;
  // PutBannerInfo does not call this first; a caller that wants the check makes both calls.
  Result<http::Response> ValidateBannerInfo(const Context& ctx, const Banner& banner) const;

 private:
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen
