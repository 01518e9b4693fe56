#pragma once

#include <string>
#include <string_view>

#include "base/errors/error.h"

namespace lumeris::os {

// Kinds of system errors, for `Is`.
inline constexpr errors::Named ErrNotExist{"file does not exist"};
inline constexpr errors::Named ErrExist{"file already exists"};
inline constexpr errors::Named ErrPermission{"permission denied"};
/// No descriptor or no memory is to be had at the moment.
inline constexpr errors::Named ErrShortage{"out of system resources"};

/// The payload of a failed system call: "open /etc/tessaly.ini: no such file or directory".
struct SystemError {
  std::string Operation;
  std::string Path;  ///< May be empty.
  int Code = 0;      ///< The value of errno.

  std::string Text() const;
  bool Is(const Error& target) const;
};

/// The system's words for an errno value, beginning in lower case.
std::string ErrorText(int code);

/// The error of the system call that has just failed on this thread.
Error LastError(std::string_view operation, std::string_view path = {});

}  // namespace lumeris::os
