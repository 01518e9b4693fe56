#pragma once

#include <array>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

/// The places in which the server keeps encrypted payloads, and the forms that they have there.
namespace lumeris::secrets::migrator {

enum class Form {
  Raw,
  Base64,
  Base64Unpadded,
  JSONMap,                ///< An object of payloads in base64.
  AlertingConfiguration,  ///< A document with such objects in its receivers.
  WriteConfigs,           ///< The live pipeline's file, with such an object in each configuration.
};

struct Source {
  std::string_view Table;
  std::string_view Column;
  migrator::Form Form;
  bool HasUpdatedColumn = false;
};

/// A column that is missing here loses its secrets when a roll-back deletes the data keys.
inline constexpr std::array Sources{
    Source{"dashboard_snapshot", "dashboard_encrypted", Form::Raw, true},
    Source{"user_auth", "o_auth_access_token", Form::Base64},
    Source{"user_auth", "o_auth_refresh_token", Form::Base64},
    Source{"user_auth", "o_auth_token_type", Form::Base64},
    Source{"user_auth", "o_auth_id_token", Form::Base64},
    Source{"secrets", "value", Form::Base64Unpadded, true},
    Source{"data_source", "secure_json_data", Form::JSONMap, true},
    Source{"plugin_setting", "secure_json_data", Form::JSONMap, true},
    Source{"alert_configuration", "alertmanager_configuration", Form::AlertingConfiguration},
};

enum class Step { Load, Decode, Decrypt, Encrypt, Marshal, Update };

/// The payload of an error that says at which step a stored value could not be rewritten.
struct StepError {
  migrator::Step Step;
  Error Err;
  std::string Key;  ///< The name of the setting, where there is one.

  std::string_view Text() const { return Err.Text(); }
  Error Cause() const { return Err; }
};

/// Whether there is nothing to rewrite. An alerting configuration is rewritten in any case.
bool IsEmpty(Form form, std::string_view stored);

/// Returns the payload that takes the place of the given one. `key` is the name of its setting, if it has one.
using PayloadFunc = std::function<Result<std::string>(std::string_view payload, const std::string& key)>;

/// `stored` with every payload in it replaced, and all else as it was. Its own errors are `StepError`s.
Result<std::string> ReplacePayloads(Form form, std::string_view stored, const PayloadFunc& replace);

}  // namespace lumeris::secrets::migrator
