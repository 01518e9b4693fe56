#include "pkg/services/rendering/renderingimpl/keys.h"

#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/util/encoding.h"

namespace lumeris::rendering {
namespace {

constexpr size_t KeyLength = 32;
constexpr Duration PerRequestExpiry = 5min;

const log::Logger& Logger() {
  static const log::Logger logger = log::New("rendering");
  return logger;
}

std::string EntryOf(std::string_view key) {
  return text::Concat("render-", key);
}

}  // namespace

Result<std::string> RenderKeys::Make(const Context& ctx, const RenderUser& user, Duration expiry) const {
  std::string key = util::GetRandomString(KeyLength);
  TRY(Save(ctx, key, user, expiry));
  return key;
}

Result<> RenderKeys::Save(const Context& ctx, std::string_view key, const RenderUser& user, Duration expiry) const {
  return cache.Set(ctx, EntryOf(key), user, expiry);
}

std::optional<RenderUser> RenderKeys::Find(const Context& ctx, std::string_view key) const {
  const Result<RenderUser> found = cache.Get<RenderUser>(ctx, EntryOf(key));
  if (!found && ctx.Check()) {
    Logger().Error("Failed to get render key from cache", "error", found.Err());
  }
  return found.OrNothing();
}

void RenderKeys::Delete(const Context& ctx, std::string_view key) const {
  if (const Result<> deleted = cache.Delete(ctx.Detached(), EntryOf(key)); !deleted) {
    Logger().Error("Failed to delete render key", "error", deleted.Err());
  }
}

Result<std::string> PerRequestRenderKeyProvider::Get(const Context& ctx, const AuthOpts& user) {
  return keys.Make(ctx, user, PerRequestExpiry);
}

void PerRequestRenderKeyProvider::AfterRequest(const Context& ctx, const AuthOpts& /*user*/, std::string_view key) {
  keys.Delete(ctx, key);
}

Result<std::string> LongLivedRenderKeyProvider::Get(const Context& ctx, const AuthOpts& user) {
  if (options.RefreshExpiryOnEachRequest) {
    if (const Result<> saved = keys.Save(ctx, renderKey, user, options.Expiry); !saved) {
      Logger().Error("Failed to refresh render key", "error", saved.Err());
    }
  }
  return renderKey;
}

}  // namespace lumeris::rendering
