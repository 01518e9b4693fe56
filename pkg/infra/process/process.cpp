/*
 * Compares the real user, who started the process, with the effective one, whose rights it has.
 */
#include "pkg/infra/process/process.h"

#include <pwd.h>
#include <unistd.h>

#include <array>

namespace lumeris::process {

Result<bool> IsRunningWithElevatedPrivileges() {
  passwd entry{};
  passwd* user = nullptr;
  std::array<char, 16 * 1024> texts;
  getpwuid_r(getuid(), &entry, texts.data(), texts.size(), &user);
  // Null both when the lookup fails and when the user has no entry.
  if (user == nullptr) {
    return errors::New("could not get current OS user to detect process privileges");
  }
  return std::string_view(user->pw_name) == "root" || geteuid() != getuid() || geteuid() == 0;
}

}  // namespace lumeris::process
