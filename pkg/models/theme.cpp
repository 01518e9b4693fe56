/*
 * Turns text into a theme, and fails for names other than "light" and "dark".
 */
#include "pkg/models/theme.h"

namespace lumeris::models {

DESCRIBE_AS(Theme, std::string);

Result<Theme> ParseTheme(std::string_view name) {
  Theme theme(name);
  if (!theme.IsOneOf(ThemeLight, ThemeDark)) {
    return errors::Format("unknown theme %s", name);
  }
  return theme;
}

}  // namespace lumeris::models
