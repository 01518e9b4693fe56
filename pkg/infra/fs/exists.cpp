/*
 * Turns a failed stat into false only when it reports a missing path.
 */
#include "pkg/infra/fs/exists.h"

#include "base/os/file.h"

namespace lumeris::fs {

Result<bool> Exists(std::string_view path) {
  const auto info = os::Stat(path);
  if (!info && !info.Is(os::ErrNotExist)) {
    return info.Err();
  }
  return info.Ok();
}

}  // namespace lumeris::fs
