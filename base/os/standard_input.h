#pragma once

#include <string>

#include "base/errors/result.h"

namespace lumeris::os {

/// Standard input, line by line. It reads ahead, so a process must have only one.
class StandardInput {
 public:
  /// Whether it is a pipe or a file. A terminal is not, and neither is /dev/null.
  static bool IsPiped();

  /// Everything up to and including the next line feed, or to the end when none comes any more; "" at the end.
  /// `io::ErrTooLarge` for a line of more than `limit` bytes, without the line feed.
  Result<std::string> ReadLine(size_t limit);

  /// Like `ReadLine`, while the terminal does not show what is typed. Afterwards it is as before, also when a signal
  /// ends the process meanwhile. Fails when standard input is no terminal.
  Result<std::string> ReadHiddenLine(size_t limit);

 private:
  std::string buffered;
};

}  // namespace lumeris::os
