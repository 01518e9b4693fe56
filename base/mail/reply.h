#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::mail {

inline constexpr size_t MaxReplySize = size_t{64} << 10;

/// What an SMTP server answers to a command. A refusal is the payload of its error: `error.As<mail::Reply>()`.
struct Reply {
  int Code = 0;
  /// At least one, without codes and line ends.
  std::vector<std::string> Lines;

  /// Reads like "550 5.1.1 No such user".
  std::string Text() const;
};

/// Takes one reply off the front of `input`. While that is incomplete it takes and returns nothing. Fails for what is
/// no reply, and for one of more than `MaxReplySize` bytes.
Result<std::optional<Reply>> TakeReply(std::string_view& input);

}  // namespace lumeris::mail
