#pragma once

#include <string_view>

#include "base/records/records.h"
#include "base/text/text_type.h"

namespace lumeris::models {

/// The colours in which a page is rendered.
struct Theme : text::TextType<Theme> {
  using TextType::TextType;
};
RECORD(Theme);

inline const Theme ThemeLight{"light"};
inline const Theme ThemeDark{"dark"};

Result<Theme> ParseTheme(std::string_view name);

}  // namespace lumeris::models
