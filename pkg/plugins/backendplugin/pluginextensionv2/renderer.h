#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/context/context.h"

/// What the server asks of a plug-in that renders pages; rendererv2.proto and sanitizer.proto explain the members. In
/// every response, an `Error` that is not empty says that the plug-in failed.
namespace lumeris::pluginextensionv2 {

using Headers = std::map<std::string, std::vector<std::string>>;

struct RenderRequest {
  std::string Url;
  int32_t Width = 0;
  int32_t Height = 0;
  float DeviceScaleFactor = 0;
  std::string FilePath;
  std::string RenderKey;
  std::string Domain;
  int32_t Timeout = 0;  ///< In seconds.
  std::string Timezone;
  pluginextensionv2::Headers Headers;
  std::string AuthToken;
};

struct RenderResponse {
  std::string Error;
};

struct RenderCSVRequest {
  std::string Url;
  std::string FilePath;
  std::string RenderKey;
  std::string Domain;
  int32_t Timeout = 0;  ///< In seconds.
  std::string Timezone;
  pluginextensionv2::Headers Headers;
  std::string AuthToken;
};

struct RenderCSVResponse {
  std::string Error;
  std::string FileName;
};

struct SanitizeRequest {
  std::string Filename;
  std::string Content;
  std::string ConfigType;
  std::string Config;
};

struct SanitizeResponse {
  std::string Error;
  std::string Sanitized;
};

/// The client of a running plug-in. Safe to use from any thread. An error means that no response came.
class RendererPlugin {
 public:
  virtual ~RendererPlugin() = default;

  virtual Result<RenderResponse> Render(const Context& ctx, const RenderRequest& request) = 0;
  virtual Result<RenderCSVResponse> RenderCSV(const Context& ctx, const RenderCSVRequest& request) = 0;
  virtual Result<SanitizeResponse> Sanitize(const Context& ctx, const SanitizeRequest& request) = 0;
};

}  // namespace lumeris::pluginextensionv2
