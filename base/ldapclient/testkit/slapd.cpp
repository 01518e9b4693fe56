/*
 * Runs a real slapd in a temporary folder: the constructor writes certificates and configuration,
 * loads the entries with slapadd, then starts the server and waits until it listens. The server's
 * debug output doubles as the record of binds, which TakeBinds reads piece by piece from the
 * offset where the previous call stopped. Modify and TakeBinds act as ordinary clients over the
 * plain port, so they need a running process.
 */
#include "base/ldapclient/testkit/slapd.h"

#include "base/errors/error.h"
#include "base/text/strings.h"

namespace lumeris::ldapclient::testkit {
namespace {

using lumeris::testkit::Command;

// File names are relative, so slapadd and slapd must both run in the folder that holds them. The
// placeholder stands before "database" because the extra settings are meant for the global part.
// "bind_anon_dn" lets a bind that names a DN but carries no password pass as anonymous.
constexpr std::string_view Configuration = R"(
include /etc/ldap/schema/core.schema
include /etc/ldap/schema/cosine.schema
include /etc/ldap/schema/nis.schema
include /etc/ldap/schema/inetorgperson.schema
modulepath /usr/lib/ldap
moduleload back_mdb
moduleload memberof
TLSCACertificateFile root.pem
TLSCertificateFile server.pem
TLSCertificateKeyFile server.key
allow bind_anon_dn
%s
database mdb
suffix dc=example,dc=org
rootdn cn=reader,dc=example,dc=org
rootpw reader-secret
directory .
dbnosync
access to attrs=userPassword by * auth
access to * by * read
overlay memberof
)";

// Parents stand before their children. The `memberOf` values are spelled out because slapadd
// bypasses the overlay that would derive them, so keep them in step with the `member` lists. The
// blank line at the end separates the last entry from those of the options.
constexpr std::string_view Entries = R"ldif(dn: dc=example,dc=org
objectClass: domain

dn: ou=people,dc=example,dc=org
objectClass: organizationalUnit

dn: ou=guests,dc=example,dc=org
objectClass: organizationalUnit

dn: ou=groups,dc=example,dc=org
objectClass: organizationalUnit

dn: uid=ann,ou=people,dc=example,dc=org
objectClass: inetOrgPerson
cn: Ann
givenName: Ann Marie
sn: Lee
mail: ann@example.org
userPassword: ann-secret
memberOf: cn=Admins,ou=groups,dc=example,dc=org
memberOf: cn=editors,ou=groups,dc=example,dc=org

dn: uid=bob,ou=people,dc=example,dc=org
objectClass: inetOrgPerson
cn: Bob
givenName: Bob
sn: Ray
mail: bob@example.org
userPassword: bob-secret
memberOf: cn=editors,ou=groups,dc=example,dc=org

dn: uid=eve,ou=people,dc=example,dc=org
objectClass: inetOrgPerson
cn: Eve
sn: Eve
userPassword: eve-secret

dn: uid=o\,b\+(*),ou=people,dc=example,dc=org
objectClass: inetOrgPerson
cn: Odd
sn: Odd
userPassword: o,b+(*)-secret

dn: uid=ann,ou=guests,dc=example,dc=org
objectClass: inetOrgPerson
cn: Ann
sn: Guest
userPassword: guest-secret

dn: cn=Admins,ou=groups,dc=example,dc=org
objectClass: groupOfNames
member: uid=ann,ou=people,dc=example,dc=org

dn: cn=editors,ou=groups,dc=example,dc=org
objectClass: groupOfNames
member: uid=ann,ou=people,dc=example,dc=org
member: uid=bob,ou=people,dc=example,dc=org

dn: cn=operators,ou=groups,dc=example,dc=org
objectClass: posixGroup
gidNumber: 100
memberUid: bob

)ldif";

void RunOrFail(const Command& command) {
  if (const lumeris::testkit::Outcome outcome = lumeris::testkit::Run(command); outcome.Status != 0) {
    errors::Fail("%s failed:\n%s", command.Arguments[0], outcome.Output);
  }
}

std::string PlainURL(int port) {
  return text::Format("ldap://127.0.0.1:%d", port);
}

}  // namespace

Slapd::Slapd(const Options& options) {
  const net::testkit::Credentials credentials = Authority.Issue();
  Folder.Write("root.pem", Authority.Root());
  Folder.Write("server.pem", credentials.Certificate);
  Folder.Write("server.key", credentials.Key);
  Folder.Write("slapd.conf", text::Format(Configuration, options.Settings));
  // This must finish before slapd starts, since both use the same database directory.
  RunOrFail({.Arguments = {"/usr/sbin/slapadd", "-q", "-f", "slapd.conf"},
             .Input = text::Concat(Entries, options.LDIF),
             .Directory = Folder.Path()});

  const std::string urls = text::Format("%s ldaps://127.0.0.1:%d", PlainURL(Port), TLSPort);
  // "-d" keeps slapd in the foreground and sends its log to the output: "stats" gives the BIND
  // lines for TakeBinds, "conns" the epoll line awaited below.
  process.emplace(Command{.Arguments = {"/usr/sbin/slapd", "-d", "stats,conns", "-f", "slapd.conf", "-h", urls},
                          .Directory = Folder.Path()});
  // It says "slapd starting" before it listens.
  process->AwaitOutput("daemon: epoll: listen=");
}

// It binds as the rootdn, which no access rule restrains. That bind is logged too, so the next
// TakeBinds also returns "cn=reader,dc=example,dc=org".
void Slapd::Modify(std::string_view ldif) const {
  RunOrFail({.Arguments = {"ldapmodify", "-x", "-H", PlainURL(Port), "-D", "cn=reader,dc=example,dc=org", "-w",
                           "reader-secret"},
             .Input = std::string(ldif)});
}

std::vector<std::string> Slapd::TakeBinds() {
  // Each bind is logged before it is answered, so all earlier ones stand before this one.
  constexpr std::string_view marker = R"(BIND dn="cn=marker" method=)";
  RunOrFail({.Arguments = {"ldapwhoami", "-x", "-H", PlainURL(Port), "-D", "cn=marker", "-w", ""}});
  const std::string log = process->AwaitOutput(marker);
  // The search starts at `logTaken`, past the markers of earlier calls, which are still in the
  // log.
  const size_t end = log.find(marker, logTaken);

  std::vector<std::string> names;
  for (const std::string_view line : text::SplitViews(std::string_view(log).substr(logTaken, end - logTaken), "\n")) {
    // Only a line with both parts counts. slapd reports a successful bind on a second line with
    // "mech=" in place of "method=", so one bind gives one name.
    if (const text::Halves name = text::Cut(text::Cut(line, R"(BIND dn=")").After, R"(" method=)"); name.Found) {
      names.emplace_back(name.Before);
    }
  }
  // Skipping the marker keeps it out of the next call's names.
  logTaken = end + marker.size();
  return names;
}

}  // namespace lumeris::ldapclient::testkit
