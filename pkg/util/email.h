#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lumeris::util {

/// Whether the text, in any case, is a bare e-mail address whose domain has a dot.
bool IsEmail(std::string_view address);

/// The pieces between line breaks of any system, "," and ";". None is empty; spaces stay.
std::vector<std::string> SplitEmails(std::string_view list);

/// Decodes quoted-printable text (RFC 2045). A text that is not well formed comes back unchanged.
std::string DecodeQuotedPrintable(std::string_view encoded);

}  // namespace lumeris::util
