#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/records/records.h"
#include "base/text/text_type.h"
#include "pkg/services/rendering/renderer.h"

namespace lumeris::rendering {

inline constexpr errors::Named ErrConcurrentLimitReached{"rendering concurrent limit reached"};
inline constexpr errors::Named ErrRenderUnavailable{"rendering plugin not available"};
inline constexpr errors::Named ErrUnknownCapability{"unknown capability"};
inline constexpr errors::Named ErrInvalidPluginVersion{"invalid plugin version"};

/// For whom the renderer's browser loads a page.
struct RenderUser {
  int64_t OrgID = 0;
  int64_t UserID = 0;  ///< 0 when the server renders for itself.
  std::string OrgRole;
};
RECORD(RenderUser);

using AuthOpts = RenderUser;

/// Gives each render the key with which its browser signs in. Called from many tasks at once.
class RenderKeyProvider {
 public:
  virtual ~RenderKeyProvider() = default;

  virtual Result<std::string> Get(const Context& ctx, const AuthOpts& user) = 0;

  /// Called once after each `Get` that succeeded, also when the render has failed or its context has ended.
  virtual void AfterRequest(const Context& ctx, const AuthOpts& user, std::string_view key) = 0;
};

struct SessionOpts {
  Duration Expiry{};  ///< Of the key. 0: the remote cache's own.
  bool RefreshExpiryOnEachRequest = false;
};

/// One key for many renders.
class Session : public RenderKeyProvider {
 public:
  /// Ends the key, which otherwise lives until it expires.
  virtual void Dispose(const Context& ctx) = 0;
};

/// Which page is to be written as CSV for whom. The fields mean what they mean in `Opts`.
struct CSVOpts {
  Duration Timeout{};
  Duration RequestTimeoutMultiplier{};
  int64_t OrgID = 0;
  int64_t UserID = 0;
  std::string OrgRole;
  std::string Path;
  std::string Encoding;
  std::string Timezone;
  int64_t ConcurrentLimit = 0;
  http::Header Headers;
};

struct RenderCSVResult {
  std::string FilePath;
  std::string FileName;  ///< Which the renderer proposes for a download; may be empty.
};

/// What only some versions of the renderer can do.
struct CapabilityName : text::TextType<CapabilityName> {
  using TextType::TextType;
};

inline const CapabilityName FullHeightImages{"FullHeightImages"};
inline const CapabilityName ScalingDownImages{"ScalingDownImages"};
inline const CapabilityName SvgSanitization{"SvgSanitization"};

struct CapabilitySupportRequestResult {
  bool IsSupported = false;
  std::string SemverConstraint;  ///< For the renderer's version, such as ">= 3.4.0".
};

struct SanitizeSVGRequest {
  std::string Filename;
  std::string Content;
};

struct SanitizeSVGResponse {
  std::string Sanitized;
};

/// Makes images and CSV files of pages through a renderer outside this server, and cleans SVG files there. The files
/// that it returns are left to the periodic clean-up. Safe to use from any thread.
class Service : public Renderer {
 public:
  using Renderer::Render;  // With a key of its own, which ends with the render.

  /// With the session's key, which takes the user of `options` only where the session refreshes it.
  virtual Result<RenderResult> Render(const Context& ctx, const Opts& options, Session& session) = 0;

  /// Fails with `ErrConcurrentLimitReached` and `ErrRenderUnavailable`, for nothing can stand in for a CSV file. The
  /// session may be null.
  virtual Result<RenderCSVResult> RenderCSV(const Context& ctx, const CSVOpts& options, Session* session) = 0;

  /// A file that says in the place of an image that rendering took too long (`ErrTimeout`) or failed. Themes are "dark"
  /// and "light".
  virtual Result<RenderResult> RenderErrorImage(std::string_view theme, const Error& error) = 0;

  /// Fails when the remote cache does.
  virtual Result<std::unique_ptr<Session>> CreateRenderingSession(const Context& ctx, const AuthOpts& user,
                                                                  const SessionOpts& options) = 0;

  /// Nothing for a key that is unknown, has expired or can't be read.
  virtual std::optional<RenderUser> GetRenderUser(const Context& ctx, std::string_view key) = 0;

  /// Whether there is a renderer; it may still fail.
  virtual bool IsAvailable(const Context& ctx) const = 0;

  /// Of the renderer; "" until it has told.
  virtual std::string Version() const = 0;

  /// `ErrRenderUnavailable` without a renderer, and `ErrInvalidPluginVersion` while its version isn't known.
  virtual Result<CapabilitySupportRequestResult> HasCapability(const Context& ctx,
                                                               const CapabilityName& name) const = 0;

  /// Without what could run in a browser. Fails like `HasCapability`, for a renderer that is too old, and when the
  /// renderer refuses the file.
  virtual Result<SanitizeSVGResponse> SanitizeSVG(const Context& ctx, const SanitizeSVGRequest& request) = 0;
};

}  // namespace lumeris::rendering
