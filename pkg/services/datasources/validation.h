#pragma once

#include <string>
#include <string_view>

#include "base/url/url.h"

namespace lumeris::datasources {

/// The payload of a refusal.
struct URLValidationError {
  Error Err;
  std::string URL;  ///< With any password masked.

  std::string Text() const;
  Error Cause() const { return Err; }
};

/// The address of a data source of that type. One without a scheme gets "http". Fails for an address that does not
/// parse, and for an empty one where the type needs it.
Result<url::URL> ValidateURL(std::string_view typeName, std::string_view urlStr);

}  // namespace lumeris::datasources
