#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/rendering/rendering.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::rendering {

/// The renderer that the server works with, chosen once. Called from many tasks at once.
class BackEnd {
 public:
  explicit BackEnd(log::Logger logger) : Logger(std::move(logger)) {}
  virtual ~BackEnd() = default;

  virtual Result<RenderResult> Render(const Context& ctx, const std::string& renderKey, const Opts& options) const = 0;
  virtual Result<RenderCSVResult> RenderCSV(const Context& ctx, const std::string& renderKey,
                                            const CSVOpts& options) const = 0;
  virtual Result<SanitizeSVGResponse> SanitizeSVG(const Context& ctx, const SanitizeSVGRequest& request) const = 0;

  const log::Logger Logger;
};

/// How the renderer's browser reaches this server.
struct Callback {
  std::string Domain;  ///< Its host's name.
  std::string Root;    ///< The address of the console, with a "/" at its end.

  std::string GetURL(std::string_view path) const;
};

inline constexpr std::string_view SanitizerConfigType = "DOMPurify";
inline constexpr std::string_view SanitizerConfig =
    R"({"allowAllLinksInSvgUseTags":false,)"
    R"("domPurifyConfig":{"ADD_TAGS":["use"],"USE_PROFILES":{"svg":true,"svgFilters":true}}})";

/// A new name for a file in `folder`.
Result<std::string> NewFilePath(std::string_view folder, std::string_view extension);

/// How long an answer is waited for. The renderer itself is told `timeout`.
Duration RequestTimeout(Duration timeout, Duration multiplier);

/// The sign of a POSIX time zone runs the other way.
std::string IsoTimeOffsetToPosixTz(const std::string& timezone);

}  // namespace lumeris::rendering
