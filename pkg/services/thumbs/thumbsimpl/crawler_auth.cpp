/*
 * Gives the crawler a service account in each organisation that Setup finds, and hands back a map
 * from organisation to user id and login. Setup passes the organisations one by one to
 * SetupAccount, which tries to create the account first and takes over the existing one when the
 * name is taken. The name depends on the organisation's id alone, so a later run finds the same
 * accounts again.
 */
#include "pkg/services/thumbs/thumbsimpl/crawler_auth.h"

#include "pkg/infra/log/log.h"
#include "pkg/models/org.h"
#include "pkg/services/org/org.h"
#include "pkg/services/serviceaccounts/serviceaccounts.h"
#include "pkg/services/serviceaccounts/store.h"

namespace lumeris::thumbs {
namespace {

constexpr std::string_view ServiceAccountNamePrefix = "dashboard-previews-crawler-org-";

const log::Logger logger = log::New("oss_crawler_account_setup_service");

/// The error, which goes into the log first.
template <class... Pairs>
Error Reported(Error error, std::string_view message, const Pairs&... pairs) {
  logger.Error(message, "err", error, pairs...);
  return error;
}

}  // namespace

const CrawlerAuth::Account& CrawlerAuth::AccountOf(int64_t orgID) const {
  // Static, because the returned reference has to stay valid after the call.
  static const Account none;
  const auto found = accounts.find(orgID);
  return found == accounts.end() ? none : found->second;
}

Result<CrawlerAuth> OSSCrawlerAuthSetupService::Setup(const Context& ctx) const {
  const std::vector<models::OrgDTO> orgs =
      TRY_OR(services.Orgs.Search(ctx, {}), Reported(error, "Error when searching for orgs"));
  std::map<int64_t, CrawlerAuth::Account> accounts;
  for (const models::OrgDTO& org : orgs) {
    logger.Info("Creating account for org", "orgId", org.Id);
    accounts[org.Id] = TRY(SetupAccount(ctx, org.Id));
  }
  return CrawlerAuth(std::move(accounts));
}

Result<CrawlerAuth::Account> OSSCrawlerAuthSetupService::SetupAccount(const Context& ctx, int64_t orgID) const {
  // Organisation 7 gets "dashboard-previews-crawler-org-7".
  const std::string name = text::Format("%s%d", ServiceAccountNamePrefix, orgID);
  const roletype::RoleType role{std::string(CrawlerAuth::OrgRole)};
  Result<serviceaccounts::ServiceAccountDTO> created =
      services.ServiceAccounts.CreateServiceAccount(ctx, orgID, {.Name = name, .Role = role});
  if (created) {
    return CrawlerAuth::Account{.UserID = created->Id, .Login = created->Login};
  }
  // A taken name is the one failure to go on from, as it means that an earlier run made the
  // account. Others end the whole Setup.
  if (!created.Is(serviceaccounts::ErrServiceAccountAlreadyExists)) {
    return Reported(created.Err(), "Failed to create the service account", "accountName", name, "orgId", orgID);
  }
  serviceaccounts::Store& store = services.ServiceAccountsStore;
  const int64_t id = TRY_OR(store.RetrieveServiceAccountIdByName(ctx, orgID, name),
                            Reported(error, "Failed to retrieve service account", "accountName", name));
  // The account may have been given another role since, so it is written again. The login comes
  // from the updated profile.
  serviceaccounts::ServiceAccountProfileDTO updated =
      TRY_OR(store.UpdateServiceAccount(ctx, orgID, id, {.Name = name, .Role = role}),
             Reported(error, "Failed to update service account's role", "accountName", name));
  return CrawlerAuth::Account{.UserID = id, .Login = std::move(updated.Login)};
}

}  // namespace lumeris::thumbs
