#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::os {

/// The processor for which this program was built, as plug-ins and their repositories name it.
#if defined(__aarch64__)
inline constexpr std::string_view Architecture = "arm64";
#elif defined(__arm__)
inline constexpr std::string_view Architecture = "arm";
#else
inline constexpr std::string_view Architecture = "amd64";
#endif

/// The path of the program that this process runs.
Result<std::string> ExecutablePath();

}  // namespace lumeris::os
