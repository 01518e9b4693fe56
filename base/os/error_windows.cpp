#include <winsock2.h>

#include <algorithm>
#include <array>
#include <cctype>

#include "base/os/error.h"
#include "base/os/wide_text.h"
#include "base/text/strings.h"

// The codes here are those of GetLastError, which Winsock shares.
namespace lumeris::os {

std::string SystemError::Text() const {
  return Operation + (Path.empty() ? "" : " ") + Path + ": " + ErrorText(Code);
}

bool SystemError::Is(const Error& target) const {
  const auto isOneOf = [this](std::initializer_list<DWORD> codes) {
    return std::ranges::count(codes, static_cast<DWORD>(Code)) > 0;
  };
  return (target == ErrNotExist && isOneOf({ERROR_FILE_NOT_FOUND, ERROR_PATH_NOT_FOUND})) ||
         (target == ErrExist && isOneOf({ERROR_FILE_EXISTS, ERROR_ALREADY_EXISTS, ERROR_DIR_NOT_EMPTY})) ||
         (target == ErrPermission && isOneOf({ERROR_ACCESS_DENIED, ERROR_SHARING_VIOLATION, WSAEACCES})) ||
         (target == ErrShortage && isOneOf({ERROR_TOO_MANY_OPEN_FILES, ERROR_NOT_ENOUGH_MEMORY, ERROR_OUTOFMEMORY,
                                            ERROR_NO_SYSTEM_RESOURCES, WSAEMFILE, WSAENOBUFS}));
}

std::string ErrorText(int code) {
  std::array<wchar_t, 512> words{};
  const DWORD size = FormatMessageW(FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS, nullptr,
                                    static_cast<DWORD>(code), 0, words.data(), words.size(), nullptr);
  std::string text(text::TrimRight(FromWide({words.data(), size}), ".\r\n "));
  if (text.empty()) {
    return text::Format("error 0x%x", static_cast<unsigned>(code));
  }
  text.front() = static_cast<char>(std::tolower(static_cast<unsigned char>(text.front())));
  return text;
}

Error LastError(std::string_view operation, std::string_view path) {
  const int code = static_cast<int>(GetLastError());
  return errors::Of(SystemError{std::string(operation), std::string(path), code});
}

}  // namespace lumeris::os
