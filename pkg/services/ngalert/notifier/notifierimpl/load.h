/*
 * Parses the JSON text of a configuration into a `PostableUserConfig`; a parse failure comes back
 * wrapped in an error that says what was being read.
 */
#pragma once

#include <string_view>

#include "base/json/json.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"

namespace lumeris::ngalert::notifier {

/// Reads a stored configuration.
inline Result<definitions::PostableUserConfig> Load(std::string_view config) {
  definitions::PostableUserConfig document;
  TRY_OR(json::Unmarshal(config, document), errors::Format("unable to parse Alertmanager configuration: %w", error));
  return document;
}

}  // namespace lumeris::ngalert::notifier
