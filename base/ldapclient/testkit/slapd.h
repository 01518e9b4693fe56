#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/net/testkit/certificates.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::ldapclient::testkit {

/// A real OpenLDAP server for dc=example,dc=org. Anybody may search it; each password is a name and "-secret".
///
///   cn=reader                   may change everything
///   ou=people   uid=ann         Ann Marie Lee, ann@example.org, in the groups Admins and editors
///               uid=bob         Bob Ray, bob@example.org, in editors
///               uid=eve         Eve, without a given name and an address, in no group
///               uid=o\,b+(*)    "o,b+(*)" needs escaping everywhere
///   ou=guests   uid=ann         another Ann, with the password "guest-secret"
///   ou=groups   cn=Admins, cn=editors   by `member`, which the people's `memberOf` mirrors
///               cn=operators            a posixGroup with the `memberUid` bob
class Slapd {
 public:
  struct Options {
    /// More lines for the global part of its configuration.
    std::string Settings;
    /// More entries.
    std::string LDIF;
  };

  explicit Slapd(const Options& options = {});

  void Modify(std::string_view ldif) const;

  /// The names that clients have tried to bind with since the last call.
  std::vector<std::string> TakeBinds();

  void Stop() { process.reset(); }

  /// Signed the server's certificate, for "localhost" and the loopback addresses, and is trusted for clients'.
  const net::testkit::Authority Authority;
  /// Holds the authority's certificate as "root.pem".
  const lumeris::testkit::TempFolder Folder;
  /// On 127.0.0.1. The first also takes StartTLS.
  const int Port = lumeris::testkit::FreePort();
  const int TLSPort = lumeris::testkit::FreePort();

 private:
  std::optional<lumeris::testkit::Process> process;
  size_t logTaken = 0;
};

}  // namespace lumeris::ldapclient::testkit
