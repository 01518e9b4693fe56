#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/time/time.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::pluginsettings {

inline constexpr errors::Named PluginSettingNotFoundError{"plugin setting not found"};

/// What an organisation has set for a plug-in.
struct DTO {
  int64_t ID = 0;
  int64_t OrgID = 0;
  std::string PluginID;
  std::string PluginVersion;  ///< The last that was seen.
  simplejson::Json JSONData;
  std::map<std::string, Bytes> SecureJSONData;  ///< Each value encrypted.
  bool Enabled = false;
  bool Pinned = false;
  Time Updated;
};

struct InfoDTO {
  std::string PluginID;
  int64_t OrgID = 0;
  bool Enabled = false;
  bool Pinned = false;
  std::string PluginVersion;
};
RECORD(InfoDTO);

/// Absent JSON and an empty version keep what is stored, and so do secure settings that aren't named.
struct UpdateArgs {
  bool Enabled = false;
  bool Pinned = false;
  simplejson::Json JSONData;
  std::map<std::string, std::string> SecureJSONData;  ///< In the clear.
  std::string PluginVersion;
  std::string PluginID;
  int64_t OrgID = 0;
};

/// Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Of one organisation; 0: of all.
  virtual Result<std::vector<InfoDTO>> GetPluginSettings(const Context& ctx, int64_t orgID) = 0;

  /// `PluginSettingNotFoundError` for a plug-in that was never set up there.
  virtual Result<DTO> GetPluginSettingByPluginID(const Context& ctx, int64_t orgID, std::string_view pluginID) = 0;

  /// Publishes `models::PluginStateChangedEvent` for the first setting and for a change of `Enabled`.
  virtual Result<> UpdatePluginSetting(const Context& ctx, const UpdateArgs& args) = 0;

  virtual Result<> UpdatePluginSettingPluginVersion(const Context& ctx, int64_t orgID, std::string_view pluginID,
                                                    std::string_view version) = 0;

  /// In the clear. One that can't be decrypted fails them all, which is logged.
  virtual Result<std::map<std::string, std::string>> DecryptedValues(const DTO& setting) = 0;
};

}  // namespace lumeris::pluginsettings
