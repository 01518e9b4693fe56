#include "plugin-sdk/live/channel.h"

#include <algorithm>

#include "base/text/strings.h"

namespace lumeris::plugin_sdk::live {
namespace {

constexpr size_t MaxChannelLength = 160;

bool IsValidPart(std::string_view part, std::string_view signs) {
  return !part.empty() && std::ranges::all_of(part, [signs](char byte) {
    return (byte >= 'A' && byte <= 'z') || text::IsAsciiDigit(byte) || signs.contains(byte);
  });
}

}  // namespace

DESCRIBE(Channel, FIELD(Scope, .json = "scope,omitempty"), FIELD(Namespace, .json = "namespace,omitempty"),
         FIELD(Path, .json = "path,omitempty"));

bool Channel::IsValid() const {
  return IsValidPart(Scope, "-") && IsValidPart(Namespace, "-") && IsValidPart(Path, "-/=.");
}

std::string Channel::String() const {
  return text::Concat(Scope, Namespace.empty() ? "" : "/", Namespace, Path.empty() ? "" : "/", Path);
}

Result<Channel> ParseChannel(std::string_view id) {
  if (id.size() > MaxChannelLength) {
    return ErrInvalidChannelID;
  }
  const text::Halves scope = text::Cut(id, "/");
  const text::Halves rest = text::Cut(scope.After, "/");
  Channel channel{std::string(scope.Before), std::string(rest.Before), std::string(rest.After)};
  if (!channel.IsValid()) {
    return ErrInvalidChannelID;
  }
  return channel;
}

}  // namespace lumeris::plugin_sdk::live
