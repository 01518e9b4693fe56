#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/errors/result.h"

/// The launcher's reading of the suite's property files: lines of name=value, with "#" comments, quotes, references to
/// earlier names, and section headers, which count for nothing.
namespace lumeris::winini {

using Values = std::map<std::string, std::string, std::less<>>;

Result<Values> Parse(std::string_view content);

/// Gives the variables that the file names, and that the process environment does not have yet, their values. On a
/// failure none of the file is set.
Result<> LoadToEnvIgnoreSection(std::string_view path);

}  // namespace lumeris::winini
