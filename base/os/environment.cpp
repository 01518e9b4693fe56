#include "base/os/environment.h"

#include <unistd.h>

#include <array>
#include <climits>
#include <cstdlib>

#include "base/os/error.h"

namespace lumeris::os {

std::optional<std::string> LookupEnv(std::string_view name) {
  const char* value = std::getenv(std::string(name).c_str());
  return value != nullptr ? std::optional<std::string>(value) : std::nullopt;
}

std::string GetEnv(std::string_view name) {
  return LookupEnv(name).value_or("");
}

std::vector<std::string> AllEnv() {
  std::vector<std::string> entries;
  for (char** entry = environ; *entry != nullptr; ++entry) {
    entries.emplace_back(*entry);
  }
  return entries;
}

Result<> SetEnv(std::string_view name, std::string_view value) {
  if (setenv(std::string(name).c_str(), std::string(value).c_str(), /*replace=*/1) < 0) {
    return LastError("setenv");
  }
  return {};
}

void UnsetEnv(std::string_view name) {
  unsetenv(std::string(name).c_str());
}

Result<std::string> Hostname() {
  std::array<char, HOST_NAME_MAX + 1> name{};
  if (gethostname(name.data(), name.size() - 1) < 0) {
    return LastError("gethostname");
  }
  return name.data();
}

}  // namespace lumeris::os
