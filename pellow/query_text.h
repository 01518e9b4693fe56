#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace lumeris::pellow {

struct ParsedQuery {
  std::string Text;
  int64_t ParameterCount = 0;
};

/// Writes the placeholders ?, ?3, $3, :3, $name and :name as the server's own: @p3 and @name. Literals, quoted names
/// and comments stay as they are.
ParsedQuery ParseParams(std::string_view text);

/// Whether a text is nothing but a name, such as that of a procedure: "dbo.[my procedure]".
bool IsProc(std::string_view text);

/// Any name as a part of a statement: "[name]".
std::string BracketName(std::string_view name);
/// Like `BracketName`, but a name that needs no brackets stays as it is.
std::string QuoteName(std::string_view name);

}  // namespace lumeris::pellow
