#pragma once

#include "pkg/services/rendering/rendering.h"

namespace lumeris::remotecache {
class RemoteCache;
}

namespace lumeris::rendering {

/// The keys with which renderers' browsers sign in. All servers of an installation know each other's.
class RenderKeys {
 public:
  explicit RenderKeys(remotecache::RemoteCache& cache) : cache(cache) {}

  Result<std::string> Make(const Context& ctx, const RenderUser& user, Duration expiry) const;
  Result<> Save(const Context& ctx, std::string_view key, const RenderUser& user, Duration expiry) const;
  std::optional<RenderUser> Find(const Context& ctx, std::string_view key) const;

  /// Also when the context has ended: until it expires, a key opens all that its user may see.
  void Delete(const Context& ctx, std::string_view key) const;

 private:
  remotecache::RemoteCache& cache;
};

/// A new key for each render.
class PerRequestRenderKeyProvider final : public RenderKeyProvider {
 public:
  explicit PerRequestRenderKeyProvider(const RenderKeys& keys) : keys(keys) {}

  Result<std::string> Get(const Context& ctx, const AuthOpts& user) override;
  void AfterRequest(const Context& ctx, const AuthOpts& user, std::string_view key) override;

 private:
  const RenderKeys keys;
};

/// A render that refreshes the key also says for which user it holds from then on.
class LongLivedRenderKeyProvider final : public Session {
 public:
  LongLivedRenderKeyProvider(const RenderKeys& keys, std::string renderKey, const SessionOpts& options)
      : keys(keys), renderKey(std::move(renderKey)), options(options) {}

  Result<std::string> Get(const Context& ctx, const AuthOpts& user) override;
  void AfterRequest(const Context&, const AuthOpts&, std::string_view) override {}
  void Dispose(const Context& ctx) override { keys.Delete(ctx, renderKey); }

 private:
  const RenderKeys keys;
  const std::string renderKey;
  const SessionOpts options;
};

}  // namespace lumeris::rendering
