/*
 * Supplies a plugin request validator that reports success whatever it is given.
 */
#pragma once

#include "pkg/models/validations.h"

namespace lumeris::validations {

/// Accepts every request.
class OSSPluginRequestValidator final : public models::PluginRequestValidator {
 public:
  // Neither argument is looked at, so a null request passes too.
  Result<> Validate(std::string_view, const http::Request*) const override { return {}; }
};

inline OSSPluginRequestValidator ProvideValidator() {
  return {};
}

}  // namespace lumeris::validations
