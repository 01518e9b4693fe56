#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "base/context/context.h"

// clang-format off
namespace lumeris {
namespace org { class Service; }
namespace serviceaccounts { class Service; class Store; }
}  // namespace lumeris
// clang-format on

namespace lumeris::thumbs {

/// As whom the crawler looks at the dashboards of each organisation.
class CrawlerAuth {
 public:
  static constexpr std::string_view OrgRole = "Admin";

  struct Account {
    int64_t UserID = 0;
    std::string Login;
  };

  CrawlerAuth() = default;
  explicit CrawlerAuth(std::map<int64_t, Account> accounts) : accounts(std::move(accounts)) {}

  /// An empty one for an organisation that is younger than the server's start.
  const Account& AccountOf(int64_t orgID) const;

 private:
  std::map<int64_t, Account> accounts;
};

/// Gives the crawler a service account in each organisation. One that it has already is an Admin again afterwards.
class OSSCrawlerAuthSetupService {
 public:
  struct Services {
    serviceaccounts::Service& ServiceAccounts;
    serviceaccounts::Store& ServiceAccountsStore;
    org::Service& Orgs;
  };

  explicit OSSCrawlerAuthSetupService(const Services& services) : services(services) {}

  /// Ends at the first failure, which leaves the accounts made before it.
  Result<CrawlerAuth> Setup(const Context& ctx) const;

 private:
  Result<CrawlerAuth::Account> SetupAccount(const Context& ctx, int64_t orgID) const;

  const Services services;
};

}  // namespace lumeris::thumbs
