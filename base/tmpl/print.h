#pragma once

#include <string>
#include <string_view>

#include "base/tmpl/function.h"

/// Values as texts. Lists and maps are shared, so a value that was cheap to make can be of any size when it is written
/// out. All of these charge piece by piece, and stop when the budget does.
namespace lumeris::tmpl {

/// Appends the form that `Value::String` describes; after a failure, as much of it as was reached.
Result<> AppendPrinted(std::string& out, const Value& value, Budget& budget);

Result<std::string> PrintJSON(const Value& value, Budget& budget);

/// The function "print": spaces go between arguments of which neither is a text.
Result<std::string> Print(Budget& budget, Arguments values);

/// "println": spaces go between all arguments, and a line feed after them.
Result<std::string> PrintLine(Budget& budget, Arguments values);

/// "printf": the verbs of `text::Format`, applied to each element of a list, map or record. Besides, "*" takes a width
/// or a precision from the arguments, and "[2]" before a verb or a "*" goes on with the second argument.
Result<std::string> PrintFormatted(Budget& budget, std::string_view format, Arguments values);

}  // namespace lumeris::tmpl
