#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::os {

std::optional<std::string> LookupEnv(std::string_view name);

/// Empty when the variable is not set.
std::string GetEnv(std::string_view name);

/// All variables, each as "NAME=value".
std::vector<std::string> AllEnv();

/// Only while no other thread reads the environment: during start-up, and in tests.
Result<> SetEnv(std::string_view name, std::string_view value);
void UnsetEnv(std::string_view name);

Result<std::string> Hostname();

}  // namespace lumeris::os
