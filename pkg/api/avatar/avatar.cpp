/*
 * Answers requests for avatars from a cache filled by an outside service, with a built-in picture
 * as the fallback. GetAvatarForHash finds or makes the entry of a hash, has it fetched when it is
 * new or old, and caches it once a fetch has succeeded. Fetches run as tasks of their own, at most
 * ten at a time, and a caller that gives up does not stop one already running. The mutex guards
 * the cache and the entries' contents and is not held while the service is asked.
 */
#include "pkg/api/avatar/avatar.h"

#include <algorithm>

#include "base/os/file.h"
#include "base/tasks/signal.h"
#include "base/text/ascii.h"
#include "base/text/path.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/models/req_context.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

constexpr size_t QueueSize = 10;  ///< Fetches at a time.
constexpr Duration Timeout = 3s;
constexpr Duration RefreshAge = 10min;
// Counted from when the entry joins the cache; a refresh does not extend it.
constexpr Duration Lifetime = 1h;

// Anybody may ask for any hash, so the memory for the answers is limited.
constexpr size_t MaxAvatars = 1000;
// With 1000 entries of at most 262144 bytes, the cached pictures stay within 250 MiB.
constexpr size_t MaxPictureSize = size_t{256} << 10;

constexpr size_t HashLength = 32;

constexpr std::string_view Accept =
    "text/html,application/xhtml+xml,application/xml;q=0.9,image/jpeg,image/png,*/*;q=0.8";
constexpr std::string_view UserAgent =
    "Mozilla/5.0 (Windows NT 6.1; WOW64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/33.0.1750.154 Safari/537.36";

bool IsHash(std::string_view text) {
  return text.size() == HashLength && std::ranges::all_of(text, text::IsHexDigit);
}

AvatarCacheServer::Avatar NewNotFound(const setting::Cfg& cfg, const log::Logger& logger) {
  const std::string path = path::Join(cfg.StaticRootPath, "img", "user_profile.png");
  Result<std::string> picture = os::ReadFile(path);
  if (!picture) {
    logger.Error("Failed to read user_profile.png", "path", path);
    return {};
  }
  return {.Picture = std::make_shared<const std::string>(std::move(*picture))};
}

}  // namespace

// The queue works as a semaphore: it is filled until it refuses more, then Receive takes a place
// and Offer gives it back. The fallback picture needs services and logger, so the class must
// declare those before it.
AvatarCacheServer::AvatarCacheServer(Services given)
    : services(std::move(given)), notFound(NewNotFound(services.Cfg, logger)), places(QueueSize) {
  while (places.Offer({})) {
  }
}

void AvatarCacheServer::RegisterRoutes(routing::RouteRegister& routes) {
  routes.Get("/avatar/:hash", routing::Wrap(this, &AvatarCacheServer::Handler));
}

void AvatarCacheServer::Handler(models::ReqContext& c) {
  const std::string& hash = web::Params(c.Req())[":hash"];
  const std::shared_ptr<const std::string> picture = IsHash(hash) ? GetAvatarForHash(c.Ctx(), hash).Picture : nullptr;
  // Null means a malformed hash or an unreadable built-in picture; a failed fetch gives the
  // built-in one instead.
  if (!picture) {
    c.JsonApiErr(http::StatusNotFound, "Avatar not found");
    return;
  }
  http::Header& header = c.Resp().Header();
  header.Set("Content-Type", "image/jpeg");
  if (!services.Cfg.EnableGzip) {
    header.Set("Content-Length", std::to_string(picture->size()));
  }
  header.Set("Cache-Control", "private, max-age=3600");
  if (const Result<> written = c.Resp().Write(*picture); !written) {
    c.Logger.Warn("avatar encode error:", "err", written.Err());
  }
}

AvatarCacheServer::Avatar AvatarCacheServer::GetAvatarForHash(const Context& ctx, std::string_view hash) {
  if (services.Cfg.DisableGravatar) {
    logger.Warn("'GetGravatarForHash' called despite gravatars being disabled; returning default profile image");
    return notFound;
  }
  const EntryPtr entry = EntryOf(hash);
  if (NeedsUpdate(*entry)) {
    if (const Result<> updated = Update(ctx, entry); !updated) {
      logger.Debug("avatar update", "err", updated.Err());
      return notFound;
    }
  }
  // Add needs the mutex held. It stays held until Current has been copied for the caller, since a
  // running refresh may replace it.
  const std::lock_guard lock(mutex);
  // A new entry that failed is not cached, so the next request tries again. A cached one whose
  // refresh failed stays marked until it expires.
  if (entry->NotFound) {
    return notFound;
  }
  Add(entry);
  return entry->Current;
}

AvatarCacheServer::EntryPtr AvatarCacheServer::EntryOf(std::string_view hash) {
  const std::lock_guard lock(mutex);
  const auto cached = cache.find(hash);
  if (cached != cache.end() && services.Clock.Monotonic() < cached->second->Expires) {
    return cached->second;
  }
  // Not in the cache yet, so two first requests for one hash may each fetch it; Add then keeps the
  // first.
  return std::make_shared<Entry>(Entry{.Hash = std::string(hash)});
}

void AvatarCacheServer::Add(const EntryPtr& entry) {
  const Instant now = services.Clock.Monotonic();
  const auto dropOldest = [this] {
    cache.erase(oldestFirst.front()->Hash);
    oldestFirst.pop_front();
  };
  // All entries live equally long, so the front expires first. This must precede the lookup below,
  // or an expired entry would keep its replacement out.
  while (!oldestFirst.empty() && oldestFirst.front()->Expires <= now) {
    dropOldest();
  }
  if (cache.contains(entry->Hash)) {
    return;
  }
  if (oldestFirst.size() >= MaxAvatars) {
    dropOldest();
  }
  entry->Expires = now + Lifetime;
  cache[entry->Hash] = entry;
  oldestFirst.push_back(entry);
}

bool AvatarCacheServer::NeedsUpdate(const Entry& entry) {
  const std::lock_guard lock(mutex);
  return !entry.NotFound && (!entry.Fetched || services.Clock.Since(*entry.Fetched) > RefreshAge);
}

Result<> AvatarCacheServer::Update(const Context& ctx, const EntryPtr& entry) {
  const CancelScope limited = ctx.WithCancel();
  tasks::Timer timeout(services.Clock,
                       [&] { limited.Cancel(errors::Format("get gravatar image %s timeout", entry->Hash)); });
  // The three seconds include the wait for a free place.
  timeout.Set(Timeout);

  // Shared with the task, because this call may time out and return while the fetch is still
  // running.
  const auto done = std::make_shared<tasks::Signal>();
  if (!places.Receive(limited)) {
    return limited.Reason();
  }
  const bool started = fetches.Start([this, entry, done](const Context& running) -> Result<> {
    FetchInto(running, *entry);
    places.Offer({});
    done->Set();
    return {};
  });
  // The task that would have returned the place never ran, so it is returned here; ten lost places
  // would leave later fetches waiting until their timeout.
  if (!started) {
    places.Offer({});
    return errors::New("no thread for the fetch");
  }
  return done->Wait(limited) ? Result<>() : limited.Reason();
}

void AvatarCacheServer::FetchInto(const Context& ctx, Entry& entry) {
  {
    const std::lock_guard lock(mutex);
    // Set before the fetch, so that other requests for a cached entry meanwhile show its old
    // picture rather than fetch it as well.
    entry.Fetched = services.Clock.Monotonic();
  }
  Result<Avatar> fetched = Fetch(ctx, entry.Hash);
  const std::lock_guard lock(mutex);
  if (fetched) {
    entry.Current = std::move(*fetched);
  } else {
    logger.Debug("avatar update", "err", fetched.Err());
    entry.NotFound = true;
  }
}

Result<AvatarCacheServer::Avatar> AvatarCacheServer::Fetch(const Context& ctx, std::string_view hash) const {
  const std::string address = services.BaseURL + std::string(hash) + "?";
  const http::Response response = TRY(PerformGet(ctx, address + "d=retro&r=pg&size=200"));
  if (response.StatusCode != http::StatusOK) {
    return errors::Format("status code: %d", response.StatusCode);
  }
  auto picture = std::make_shared<const std::string>(TRY(io::ReadAll(*response.Body, MaxPictureSize)));
  // The first request may bring a picture drawn from the hash, so this one asks for a 404 if there
  // is no custom one. If it fails to get an answer, the whole fetch fails.
  const http::Response own = TRY(PerformGet(ctx, address + "d=404"));
  return Avatar{.Picture = std::move(picture), .IsCustom = own.StatusCode != http::StatusNotFound};
}

Result<http::Response> AvatarCacheServer::PerformGet(const Context& ctx, const std::string& address) const {
  http::Request request = TRY(http::NewRequest(ctx, "GET", address));
  request.Header.Set("Accept", Accept);
  request.Header.Set("Accept-Encoding", "deflate,sdch");
  request.Header.Set("Accept-Language", "zh-CN,zh;q=0.8");
  request.Header.Set("Cache-Control", "no-cache");
  request.Header.Set("User-Agent", UserAgent);
  logger.Debug("Fetching avatar url with parameters", "url", address);
  return TRY_OR(client.Do(std::move(request)), errors::Format("gravatar unreachable: %w", error));
}

}  // namespace lumeris::api
