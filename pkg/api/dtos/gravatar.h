#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::dtos {

/// Where this server has the avatar of an e-mail address; empty for an empty address. With [security] disable_gravatar
/// everybody gets the same built-in picture.
std::string GetGravatarUrl(const setting::Cfg& cfg, std::string_view email);

/// Like `GetGravatarUrl`, but whoever has no address gets an avatar of their own from `name`, a login or a team's name.
std::string GetGravatarUrlWithDefault(const setting::Cfg& cfg, std::string_view email, std::string_view name);

/// The 16 bytes by which the avatar of an address is known, in whatever letter case. Nothing for an empty address.
std::optional<std::string> GetGravatarHash(std::string_view email);

}  // namespace lumeris::dtos
