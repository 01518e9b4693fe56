#pragma once

#include <string>
#include <string_view>

namespace lumeris::ldapclient {

/// A text as a value in a search filter (RFC 4515), where it then matches nothing but itself.
std::string EscapeFilter(std::string_view value);

/// A text as an attribute's value in a distinguished name (RFC 4514).
std::string EscapeDN(std::string_view value);

}  // namespace lumeris::ldapclient
