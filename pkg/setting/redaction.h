#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/url/url.h"

namespace lumeris::setting {

/// What may be logged or shown of a value. `key` is the name of its key, argument or variable: where that tells of a
/// secret, all is hidden; otherwise passwords in URLs and connection strings are.
std::string RedactedValue(std::string_view key, std::string_view value);

/// A list of URLs or addresses, separated by commas or spaces, with "xxxxx" in place of their passwords.
/// Fails when one does not parse; the error then repeats it.
Result<std::string> RedactedURL(std::string_view value);

/// Parses an address out of the settings. The parser's reason quotes what it fails on, so where that may hold a
/// password the error only says "invalid URL".
Result<url::URL> ParseURL(std::string_view value);

}  // namespace lumeris::setting
