#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/net/testkit/certificates.h"
#include "launch-service/testkit/ardentix_server.h"
#include "launch-service/testkit/installed_launcher.h"
#include "suite/testkit/openid_provider.h"
#include "suite/testkit/service.h"
#include "suite/testkit/sign_on_server.h"

namespace lumeris::http::testkit {
class Nginx;
}

namespace lumeris::scenarios::testkit {

/// Ardentix servers that stand in the registry as "one" and "two" in the data centre "Oslo", and as "three" in "Accra".
struct ArdentixServers {
  using Server = launch_service::testkit::ArdentixServer;

  ArdentixServers(suite::testkit::SignOnServer& registry, const Server::Options& options);

  Server One, Two, Three;
};

/// Registers an element manager for the storage system with that serial number.
void AddElementManager(suite::testkit::SignOnServer& registry, std::string_view name, std::string_view serial,
                       std::string_view loginURL);

/// The built programs of the suite as they run together: the gateway with `apigard-server`, `inventory` and
/// `ujrw-launcher-server` behind it, the sign-on server, and the Ardentix servers. It takes two seconds to start.
///
///   InstalledSuite suite;
///   Browser ann(suite, "id-ann");
///   ann.Open(suite.ProxyURL() + "/ujrw-launcher/x/vm?var-signatures=vm%23a").URL;
class InstalledSuite {
 public:
  struct Options {
    /// Also between the programs, which then check all certificates. Otherwise there is TLS only where they insist.
    bool TLS = false;
    /// More locations of the gateway, in the words of nginx. Whatever has none is answered with 200 and its address.
    std::string Locations{};
  };

  InstalledSuite() : InstalledSuite(Options{}) {}
  explicit InstalledSuite(const Options& options);
  ~InstalledSuite();

  /// Of the gateway: "https://localhost:PORT". Its certificate is good for `Authority`.
  std::string URL() const { return "https://localhost:" + gatewayPort; }
  std::string ProxyURL() const { return URL() + "/api-proxy/v1"; }

  const net::testkit::Authority Authority;
  /// Signs people in who come from any page of the gateway, as the client "lumeris".
  suite::testkit::OpenIDProvider Provider;
  /// Takes the tokens of `Provider`.
  suite::testkit::SignOnServer Registry;
  ArdentixServers Ardentix;

 private:
  const std::string gatewayPort = std::to_string(lumeris::testkit::FreePort());
  const lumeris::testkit::TempFolder gatewayFolder;
  const lumeris::testkit::TempFolder certificates;
  const launch_service::testkit::InstalledLauncher launcher;
  std::unique_ptr<http::testkit::Nginx> gateway;
  std::unique_ptr<suite::testkit::Service> inventory;
  std::unique_ptr<suite::testkit::Service> proxy;
  std::unique_ptr<lumeris::testkit::Process> launching;
};

/// Somebody's browser: it keeps the cookies of the gateway, follows redirects, and signs in where it is asked to.
class Browser {
 public:
  Browser(const InstalledSuite& suite, std::string subject);

  struct Page {
    std::string URL;  ///< After all redirects.
    int Status = 0;   ///< 0 where a redirect leads away from gateway and sign-on server: nobody goes there.
    std::string Body;
  };
  Page Open(std::string url);

  int SignIns = 0;  ///< How often it was asked to.

 private:
  const InstalledSuite& suite;
  const std::string subject;
  std::map<std::string, std::string> cookies;
};

}  // namespace lumeris::scenarios::testkit
