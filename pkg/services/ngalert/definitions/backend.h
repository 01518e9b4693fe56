#pragma once

#include <cstdint>
#include <string_view>

namespace lumeris::ngalert::definitions {

/// Who serves a request or understands a payload.
enum class Backend : uint8_t {
  Zephrin,       ///< This console.
  Alertmanager,  ///< An external alert manager, which is a data source.
  Vindra,        ///< An external ruler, which is a data source.
};

/// "zephrin", "alertmanager" or "vindra".
std::string_view String(Backend backend);

}  // namespace lumeris::ngalert::definitions
