#include "pkg/web/mode.h"

#include <atomic>

namespace lumeris::web {
namespace {

std::atomic<Mode> mode = Mode::Development;

}  // namespace

void SetMode(std::string_view appMode) {
  if (appMode == "development") {
    mode = Mode::Development;
  } else {
    mode = appMode == "production" ? Mode::Production : Mode::Other;
  }
}

Mode CurrentMode() {
  return mode;
}

}  // namespace lumeris::web
