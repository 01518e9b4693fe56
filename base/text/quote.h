#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"

/// Quoted literals, the form of %q. Instances compare these texts with each other, so what counts as printable
/// (see IsPrint) never changes.
namespace lumeris::text {

/// The text in double quotes. Printable characters stay; the others become \a \b \f \n \r \t \v \" \\, \xNN (control
/// characters and bytes that are not UTF-8), \uNNNN or \UNNNNNNNN.
std::string Quote(std::string_view text);

/// Like Quote, with everything outside ASCII escaped as well.
std::string QuoteToAscii(std::string_view text);

/// One character in single quotes, with the same escapes.
std::string QuoteRune(char32_t rune);

/// The value of a literal: a text in double quotes or one character in single quotes (the escapes of Quote, and
/// three octal digits), or raw text in back quotes (carriage returns dropped). Anything else is ErrSyntax.
Result<std::string> Unquote(std::string_view literal);

}  // namespace lumeris::text
