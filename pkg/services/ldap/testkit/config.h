#pragma once

#include <string>
#include <string_view>

#include "pkg/services/ldap/settings.h"

/// Configurations for the directory of `ldapclient::testkit::Slapd` on a port, searched by its account cn=reader.
namespace lumeris::ldap::testkit {

/// Without mappings.
ServerConfig EntryFor(int port);

/// The entry of `EntryFor` as a table of the file; mappings may follow it.
std::string TableFor(int port);

/// The group Admins gives Admin and the server administrator's flag, editors gives Editor, and nobody else gets in.
inline constexpr std::string_view Mappings = R"(
[[servers.group_mappings]]
group_dn = "cn=admins,ou=groups,dc=example,dc=org"
org_role = "Admin"
zephrin_admin = true
[[servers.group_mappings]]
group_dn = "cn=editors,ou=groups,dc=example,dc=org"
org_role = "Editor"
zephrin_admin = false
)";

/// For a console whose folder holds "ldap.toml".
inline constexpr std::string_view Enabled = "[auth.ldap]\nenabled = true\nconfig_file = {folder}/ldap.toml\n";

}  // namespace lumeris::ldap::testkit
