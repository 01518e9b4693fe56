#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"

/// Text forms of raw bytes.
namespace lumeris::crypto {

/// The variants of RFC 4648: "+/" or, for URLs, "-_" as the last two digits; padded with "=" or not.
enum class Base64 { Standard, StandardUnpadded, Url, UrlUnpadded };

std::string Base64Encode(std::string_view bytes, Base64 variant = Base64::Standard);

/// Reads exactly the given variant, skipping line breaks. The error reads "illegal base64 data at input byte 4".
Result<std::string> Base64Decode(std::string_view encoded, Base64 variant = Base64::Standard);

/// Two lower-case digits for each byte.
std::string HexEncode(std::string_view bytes);

/// Reads digits of either case.
Result<std::string> HexDecode(std::string_view encoded);

}  // namespace lumeris::crypto
