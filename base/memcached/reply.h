#pragma once

#include <optional>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::memcached {

/// An answer of the text protocol to a command about one key. It points into the bytes that it was read from.
struct Reply {
  std::string_view Status;                ///< The last line: "STORED", "END", "SERVER_ERROR out of memory", ...
  std::optional<std::string_view> Value;  ///< What came before that line, if anything did.
};

inline constexpr size_t MaxLineBytes = 1024;
inline constexpr size_t MaxValueBytes = 64 << 20;

/// The answer that `received` is; nothing while it is only the beginning of one. Fails when it can't become one, or
/// when more follows.
Result<std::optional<Reply>> ParseReply(std::string_view received, std::string_view key);

}  // namespace lumeris::memcached
