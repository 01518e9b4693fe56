/*
 * Gives one server entry in two forms, a finished record and TOML text, which must be changed
 * together.
 */
#include "pkg/services/ldap/testkit/config.h"

namespace lumeris::ldap::testkit {

ServerConfig EntryFor(int port) {
  // RequestTimeout is what validation would derive from the table: 600 seconds exceed the preset
  // 30 and make 10 minutes.
  return {.Host = "127.0.0.1",
          .Port = port,
          .BindDN = "cn=reader,dc=example,dc=org",
          .BindPassword = "reader-secret",
          .Timeout = 600,
          .Attr = {.Username = "uid", .Name = "givenName", .Surname = "sn", .Email = "mail", .MemberOf = "memberOf"},
          .SearchFilter = "(uid=%s)",
          .SearchBaseDNs = {"ou=people,dc=example,dc=org"},
          .RequestTimeout = 10min};
}

std::string TableFor(int port) {
  // Format turns `%%s` into the `%s` that the filter needs.
  return text::Format(R"toml(
[[servers]]
host = "127.0.0.1"
port = %d
bind_dn = "cn=reader,dc=example,dc=org"
bind_password = "reader-secret"
timeout = 600
attributes = {username = "uid", name = "givenName", surname = "sn", email = "mail", member_of = "memberOf"}
search_filter = "(uid=%%s)"
search_base_dns = ["ou=people,dc=example,dc=org"]
)toml",
                      port);
}

}  // namespace lumeris::ldap::testkit
