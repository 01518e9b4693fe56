#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::http {

/// The value of a "Content-Type" or "Content-Disposition" field, taken apart.
struct MediaType {
  std::string Type;                                        ///< In lower case: "text/html", "form-data".
  std::map<std::string, std::string, std::less<>> Params;  ///< Names in lower case, values without their quotes.

  /// The value of a parameter, or "" when there is none.
  std::string_view Param(std::string_view name) const;
};

/// Reads `type/subtype; name=value; name="value"`. A parameter such as `filename*=UTF-8''%C3%A4` (RFC 8187)
/// is decoded and takes the place of the plain one.
Result<MediaType> ParseMediaType(std::string_view text);

}  // namespace lumeris::http
