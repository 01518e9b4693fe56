#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/records/records.h"

/// Nested, because plain `live` is the server's live service.
namespace lumeris::plugin_sdk::live {

inline constexpr errors::Named ErrInvalidChannelID{"invalid channel ID"};

/// The address of a live channel, written "scope/namespace/path".
struct Channel {
  std::string Scope;
  std::string Namespace;
  std::string Path;

  /// No part is empty, and each consists of digits, "-" and the characters from "A" to "z", among which are six signs.
  /// The path may also have "/", "=" and ".".
  bool IsValid() const;

  /// Leaves out an empty namespace or path, with its slash.
  std::string String() const;

  bool operator==(const Channel&) const = default;
};
RECORD(Channel);

/// A valid channel of at most 160 bytes, or `ErrInvalidChannelID`.
Result<Channel> ParseChannel(std::string_view id);

}  // namespace lumeris::plugin_sdk::live
