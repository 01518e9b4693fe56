#include "base/os/error.h"

#include <cctype>
#include <cerrno>
#include <system_error>

namespace lumeris::os {

std::string SystemError::Text() const {
  return Operation + (Path.empty() ? "" : " ") + Path + ": " + ErrorText(Code);
}

bool SystemError::Is(const Error& target) const {
  return (target == ErrNotExist && Code == ENOENT) || (target == ErrExist && (Code == EEXIST || Code == ENOTEMPTY)) ||
         (target == ErrPermission && (Code == EACCES || Code == EPERM)) ||
         (target == ErrShortage && (Code == EMFILE || Code == ENFILE || Code == ENOBUFS || Code == ENOMEM));
}

std::string ErrorText(int code) {
  std::string words = std::generic_category().message(code);
  words.front() = static_cast<char>(std::tolower(words.front()));
  return words;
}

Error LastError(std::string_view operation, std::string_view path) {
  const int code = errno;
  return errors::Of(SystemError{std::string(operation), std::string(path), code});
}

}  // namespace lumeris::os
