#include "pkg/services/screenshot/screenshot.h"

namespace lumeris::screenshot {

ScreenshotOptions ScreenshotOptions::SetDefaults() const {
  ScreenshotOptions complete = *this;
  if (Width <= 0) {
    complete.Width = 1000;
  }
  if (Height <= 0) {
    complete.Height = 500;
  }
  if (Theme != "dark" && Theme != "light") {
    complete.Theme = "dark";
  }
  if (Timeout <= Duration::zero()) {
    complete.Timeout = 15s;
  }
  return complete;
}

}  // namespace lumeris::screenshot
