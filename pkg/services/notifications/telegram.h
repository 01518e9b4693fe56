#pragma once

#include <string>
#include <string_view>

namespace lumeris::notifications {

/// Makes a text acceptable to Telegram's HTML mode, which refuses a whole message for one "<" too many. Entities that
/// it knows stay, and so do its tags where both of a pair are there, each inside the next. Cut the text before.
std::string EscapeForTelegram(std::string_view text);

}  // namespace lumeris::notifications
