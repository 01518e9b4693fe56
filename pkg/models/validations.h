#pragma once

#include <string_view>

#include "base/errors/result.h"

namespace lumeris::http {
struct Request;
}

namespace lumeris::models {

/// Asked before the server contacts a data source or follows its redirect, from any thread.
class PluginRequestValidator {
 public:
  virtual ~PluginRequestValidator() = default;

  /// Returns an error to refuse the call. `request` is the incoming one that caused it, or null.
  virtual Result<> Validate(std::string_view url, const http::Request* request) const = 0;
};

}  // namespace lumeris::models
