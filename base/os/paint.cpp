#include "base/os/paint.h"

#include <unistd.h>

#include <array>

#include "base/os/environment.h"
#include "base/text/strings.h"

namespace lumeris::os {

std::string Paint(Color color, std::string_view text) {
  static constexpr std::array<std::string_view, 5> Codes{"31", "32", "33", "94", "37;1"};
  if (isatty(STDOUT_FILENO) == 0 || LookupEnv("NO_COLOR") || GetEnv("TERM") == "dumb") {
    return std::string(text);
  }
  return text::Concat("\x1b[", Codes[static_cast<size_t>(color)], "m", text, "\x1b[0m");
}

}  // namespace lumeris::os
