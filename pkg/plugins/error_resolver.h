#pragma once

#include <string>
#include <vector>

#include "base/records/records.h"

namespace lumeris::plugins {

/// A plug-in that was found and not loaded.
struct LoadingError {
  std::string ErrorCode;  ///< "signatureMissing", "signatureModified" or "signatureInvalid".
  std::string PluginID;
};
RECORD(LoadingError);

/// A role of the loader. Safe to use from any thread.
class ErrorResolver {
 public:
  virtual ~ErrorResolver() = default;

  /// By id.
  virtual std::vector<LoadingError> PluginErrors() const = 0;
};

}  // namespace lumeris::plugins
