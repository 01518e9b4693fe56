#include <windows.h>

#include "base/os/environment.h"
#include "base/os/error.h"
#include "base/os/wide_text.h"

namespace lumeris::os {

std::optional<std::string> LookupEnv(std::string_view name) {
  const std::wstring key = ToWide(name);
  SetLastError(ERROR_SUCCESS);
  std::wstring value(GetEnvironmentVariableW(key.c_str(), nullptr, 0), L'\0');
  if (value.empty()) {
    return GetLastError() == ERROR_SUCCESS ? std::optional<std::string>("") : std::nullopt;
  }
  value.resize(GetEnvironmentVariableW(key.c_str(), value.data(), static_cast<DWORD>(value.size())));
  return FromWide(value);
}

std::string GetEnv(std::string_view name) {
  return LookupEnv(name).value_or("");
}

Result<> SetEnv(std::string_view name, std::string_view value) {
  return SetEnvironmentVariableW(ToWide(name).c_str(), ToWide(value).c_str()) != 0 ? Result<>() : LastError("setenv");
}

}  // namespace lumeris::os
