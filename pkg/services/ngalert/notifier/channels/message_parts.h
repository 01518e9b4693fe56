#pragma once

#include <string_view>

// What the messages of several kinds have in common.
namespace lumeris::ngalert::channels {

inline constexpr std::string_view DefaultTitle = R"({{ template "default.title" . }})";
inline constexpr std::string_view DefaultMessage = R"({{ template "default.message" . }})";

}  // namespace lumeris::ngalert::channels
