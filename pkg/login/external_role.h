#pragma once

#include <cstdint>
#include <string_view>

// clang-format off
namespace lumeris {
namespace logging { class Logger; }
namespace roletype { struct RoleType; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

/// For sources of identities that know a role, but no organisations.
namespace lumeris::login {

/// In place of a role in a provider's claims: an Admin who is also a server administrator.
inline constexpr std::string_view ClaimedZephrinAdmin = "ZephrinAdmin";

/// Where the role holds: in the organisation that new users are assigned to, or else in the first. Logs which it is.
int64_t OrgOfExternalRole(const setting::Cfg& cfg, const roletype::RoleType& role, const logging::Logger& logger);

}  // namespace lumeris::login
