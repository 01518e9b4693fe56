#include <windows.h>

#include <algorithm>

#include "base/os/error.h"
#include "base/os/executable.h"
#include "base/os/wide_text.h"

namespace lumeris::os {

Result<std::string> ExecutablePath() {
  constexpr size_t LongestPath = 32'768;
  std::wstring path(LongestPath, L'\0');
  path.resize(GetModuleFileNameW(nullptr, path.data(), static_cast<DWORD>(path.size())));
  if (path.empty()) {
    return LastError("GetModuleFileName");
  }
  std::ranges::replace(path, L'\\', L'/');  // As everywhere in the program; the system takes both.
  return FromWide(path);
}

}  // namespace lumeris::os
