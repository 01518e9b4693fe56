#pragma once

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/http/client.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "pkg/infra/log/log.h"

namespace lumeris::models {
class ReqContext;
}
namespace lumeris::routing {
class RouteRegister;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::api {

/// Serves the avatars of e-mail addresses by their hash (pkg/api/dtos/gravatar.h). They are fetched from an outside
/// service, so that browsers need not talk to it, and kept for an hour. Whatever goes wrong there, people see the
/// built-in picture.
class AvatarCacheServer {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    tasks::Clock& Clock;
    /// What stands before the hash.
    std::string BaseURL = "https://secure.gravatar.com/avatar/";
  };

  struct Avatar {
    std::shared_ptr<const std::string> Picture;  ///< Null without a picture, built-in or other.
    bool IsCustom = false;                       ///< Somebody's own, rather than one drawn from the hash.
  };

  explicit AvatarCacheServer(Services services);

  void RegisterRoutes(routing::RouteRegister& routes);

  /// Waits for the outside service for at most three seconds.
  Avatar GetAvatarForHash(const Context& ctx, std::string_view hash);

 private:
  /// What is known about a hash. All but the hash is guarded by `mutex`.
  struct Entry {
    std::string Hash;
    Avatar Current;
    /// Set for good by a fetch that fails. The built-in picture then takes the place of `Current`.
    bool NotFound = false;
    std::optional<Instant> Fetched;
    Instant Expires{};
  };
  using EntryPtr = std::shared_ptr<Entry>;
  struct Place {};

  void Handler(models::ReqContext& c);

  /// The hash's entry in the cache, or a new one.
  EntryPtr EntryOf(std::string_view hash);
  void Add(const EntryPtr& entry);
  bool NeedsUpdate(const Entry& entry);

  /// Fails when the fetch takes too long. It goes on all the same, unless it was still waiting for its turn.
  Result<> Update(const Context& ctx, const EntryPtr& entry);
  void FetchInto(const Context& ctx, Entry& entry);
  Result<Avatar> Fetch(const Context& ctx, std::string_view hash) const;
  Result<http::Response> PerformGet(const Context& ctx, const std::string& address) const;

  const Services services;
  const log::Logger logger = log::New("avatar");
  const http::Client client{.Timeout = 2s};
  const Avatar notFound;

  std::mutex mutex;
  std::map<std::string, EntryPtr, std::less<>> cache;
  std::deque<EntryPtr> oldestFirst;  ///< All of the cache.

  tasks::Queue<Place> places;  ///< One for each fetch that may begin.
  tasks::Group fetches{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::api
