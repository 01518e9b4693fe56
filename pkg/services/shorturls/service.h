#pragma once

#include <cstdint>
#include <string_view>

#include "base/context/context.h"
#include "pkg/models/short_url.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::shorturls {

class Cleaner {
 public:
  virtual ~Cleaner() = default;

  /// Deletes the old ones that nobody has ever visited, and returns how many.
  virtual Result<int64_t> DeleteStaleShortURLs(const Context& ctx, const models::DeleteShortUrlCommand& command) = 0;
};

/// Short names for paths of the console, in the user's current organisation. Safe to use from any thread.
class Service : public Cleaner {
 public:
  /// The path goes without the white space around it. Fails with `models::ErrShortURLAbsolutePath` when it begins with
  /// "/", with `models::ErrShortURLInvalidPath` when it has "../" in it, and else with `models::ErrShortURLInternal`.
  virtual Result<models::ShortUrl> CreateShortURL(const Context& ctx, const user::SignedInUser& user,
                                                  std::string_view path) = 0;

  /// `models::ErrShortURLNotFound` when there is none.
  virtual Result<models::ShortUrl> GetShortURLByUID(const Context& ctx, const user::SignedInUser& user,
                                                    std::string_view uid) = 0;

  /// Notes a visit.
  virtual Result<> UpdateLastSeenAt(const Context& ctx, const models::ShortUrl& shortURL) = 0;
};

}  // namespace lumeris::shorturls
