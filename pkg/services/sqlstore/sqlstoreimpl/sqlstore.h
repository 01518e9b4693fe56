/*
 * Declares the one object that owns the database engine and answers the queries on users,
 * organisations, their members, quotas and usage figures. `New` yields a store whose engine is
 * open but need not have reached a server yet. `ProvideService` then runs the migrations, adds the
 * first rows and registers the pool metrics, in that order. The methods are spread over several
 * sources, named by the comments in the class, and share the engine, its dialect and the settings
 * held in the private fields.
 */
#pragma once

#include <memory>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/services/sqlstore/org_choice.h"
#include "pkg/services/sqlstore/sqlstoreimpl/database_config.h"
#include "pkg/services/sqlstore/sqlstoreimpl/role_counts.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::bus {
// The classes declared here are held by reference or pointer only, so their names suffice. A
// source that calls one includes its header, as startup.cpp does for the migrator.
class Bus;
}
namespace lumeris::localcache {
class CacheService;
}
namespace lumeris::prom {
class Collector;
class Registry;
}  // namespace lumeris::prom
namespace lumeris::registry {
class DatabaseMigrator;
}
namespace lumeris::tasks {
class Clock;
}
namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::sqlstore {

/// What the store is built from. All of it outlives the store.
struct Dependencies {
  const setting::Cfg& Cfg;
  localcache::CacheService* CacheService = nullptr;  ///< The command line has none.
  const registry::DatabaseMigrator& Migrations;
  bus::Bus& Bus;
  tracing::Tracer& Tracer;
  prom::Registry& Metrics;  ///< Takes the metrics of one store only.
  tasks::Clock& Clock;
};

/// The owner of the system's database. Only the wiring and tests name this class; services take `db::DB` or `Store`.
class SQLStore final : public Store {
 public:
  /// Opens the engine for the [database] settings and nothing more; the server starts with `ProvideService`.
  static Result<std::unique_ptr<SQLStore>> New(const Dependencies& dependencies);

  // `roleCounts` is built from this very object, so a store has to stay at one address. Deleting
  // the copies leaves it without implicit moves too, and it is passed around by `unique_ptr`.
  SQLStore(const SQLStore&) = delete;
  SQLStore& operator=(const SQLStore&) = delete;
  // Once the store is gone, its pool metrics are gone from the registry, and an SQLite database is
  // back to a single file. The startup tests rely on both.
  ~SQLStore() override;

  // The engine belongs to the store, so the reference ends with it. A change made through it, such
  // as a limit on open connections, applies to the store's own queries as well.
  brelko::Engine& Engine() const { return *engine; }
  bus::Bus& Bus() const { return bus; }

  // sqlstore.cpp
  const migrator::Dialect& GetDialect() const override { return *dialect; }
  session::SessionDB& GetPlainSession() override { return *plainSession; }
  // For names that go into the text of a statement, such as the table `user`, which is a reserved
  // word in PostgreSQL.
  std::string Quote(std::string_view name) const override;
  Result<> Sync() override;
  // Runs `SELECT 1`. It ends with a deadline error if the server accepts connections but does not
  // answer, even when the caller's context sets no deadline.
  Result<> GetDBHealthQuery(const Context& ctx) override;

  // transactions.cpp
  DBSession NewSession(const Context& ctx) override;
  Result<> WithDbSession(const Context& ctx, const DBTransactionFunc& work) override;
  // If the work fails, nothing it wrote remains. `Reset` needs this: an administrator without the
  // main organisation would make the next start believe that all is done.
  Result<> WithTransactionalDbSession(const Context& ctx, const DBTransactionFunc& work) override;
  // Hands the work a context that carries the transaction. Calls inside must pass that context on,
  // not the outer one, to take part in it.
  Result<> InTransaction(const Context& ctx, const std::function<Result<>(const Context&)>& work) override;
  Result<> WithReadTransaction(const Context& ctx, const DBTransactionFunc& work) override;

  // startup.cpp
  Result<> Migrate(bool locking) override;
  // Deletes nothing. It makes the first administrator and the main organisation in one
  // transaction, and leaves a database that has a user as it is, so it can be repeated at each
  // start.
  Result<> Reset() override;

  // user_creation.cpp
  Result<user::User> CreateUser(const Context& ctx, const user::CreateUserCommand& command) override;

  // user.cpp
  Result<user::User> GetUserById(const Context& ctx, const models::GetUserByIdQuery& query) override;
  Result<user::User> GetUserByLogin(const Context& ctx, const models::GetUserByLoginQuery& query) override;
  Result<user::User> GetUserByEmail(const Context& ctx, const models::GetUserByEmailQuery& query) override;
  Result<models::UserProfileDTO> GetUserProfile(const Context& ctx, const models::GetUserProfileQuery& query) override;
  Result<std::vector<models::UserOrgDTO>> GetUserOrgList(const Context& ctx,
                                                         const models::GetUserOrgListQuery& query) override;
  Result<> UpdateUser(const Context& ctx, const models::UpdateUserCommand& command) override;
  Result<> ChangeUserPassword(const Context& ctx, const models::ChangeUserPasswordCommand& command) override;
  Result<> UpdateUserLastSeenAt(const Context& ctx, const models::UpdateUserLastSeenAtCommand& command) override;
  Result<> SetUserHelpFlag(const Context& ctx, const models::SetUserHelpFlagCommand& command) override;
  Result<> SetUsingOrg(const Context& ctx, const models::SetUsingOrgCommand& command) override;
  Result<> UpdateUserPermissions(int64_t userID, bool isAdmin) override;

  // user_search.cpp
  Result<models::SearchUserQueryResult> SearchUsers(const Context& ctx, const models::SearchUsersQuery& query) override;

  // user_removal.cpp
  Result<> DisableUser(const Context& ctx, const models::DisableUserCommand& command) override;
  Result<> BatchDisableUsers(const Context& ctx, const models::BatchDisableUsersCommand& command) override;
  Result<> DeleteUser(const Context& ctx, const models::DeleteUserCommand& command) override;

  // signed_in_user.cpp
  Result<user::SignedInUser> GetSignedInUser(const Context& ctx, const models::GetSignedInUserQuery& query) override;
  Result<user::SignedInUser> GetSignedInUserWithCacheCtx(const Context& ctx,
                                                         const models::GetSignedInUserQuery& query) override;
  Result<std::vector<models::TeamDTO>> GetTeamsByUser(const Context& ctx,
                                                      const models::GetTeamsByUserQuery& query) override;

  // org.cpp
  Result<std::vector<models::OrgDTO>> SearchOrgs(const Context& ctx, const models::SearchOrgsQuery& query) override;
  Result<models::Org> GetOrgById(const Context& ctx, const models::GetOrgByIdQuery& query) override;
  Result<models::Org> GetOrgByNameHandler(const Context& ctx, const models::GetOrgByNameQuery& query) override;
  // Takes no context, and neither does `CreateOrgWithMember`, so the transaction of
  // `InTransaction` cannot be handed to them.
  Result<models::Org> GetOrgByName(std::string_view name) override;
  Result<models::Org> CreateOrg(const Context& ctx, const models::CreateOrgCommand& command) override;
  Result<models::Org> CreateOrgWithMember(std::string_view name, int64_t userID) override;
  Result<> UpdateOrgAddress(const Context& ctx, const models::UpdateOrgAddressCommand& command) override;
  Result<> DeleteOrg(const Context& ctx, const models::DeleteOrgCommand& command) override;

  // org_users.cpp
  Result<> AddOrgUser(const Context& ctx, const models::AddOrgUserCommand& command) override;
  Result<> UpdateOrgUser(const Context& ctx, const models::UpdateOrgUserCommand& command) override;
  Result<models::RemoveOrgUserResult> RemoveOrgUser(const Context& ctx,
                                                    const models::RemoveOrgUserCommand& command) override;
  Result<std::vector<models::OrgUserDTO>> GetOrgUsers(const Context& ctx,
                                                      const models::GetOrgUsersQuery& query) override;
  Result<models::SearchOrgUsersQueryResult> SearchOrgUsers(const Context& ctx,
                                                           const models::SearchOrgUsersQuery& query) override;

  // quota.cpp
  Result<models::OrgQuotaDTO> GetOrgQuotaByTarget(const Context& ctx,
                                                  const models::GetOrgQuotaByTargetQuery& query) override;
  Result<std::vector<models::OrgQuotaDTO>> GetOrgQuotas(const Context& ctx,
                                                        const models::GetOrgQuotasQuery& query) override;
  Result<> UpdateOrgQuota(const Context& ctx, const models::UpdateOrgQuotaCmd& command) override;
  Result<models::UserQuotaDTO> GetUserQuotaByTarget(const Context& ctx,
                                                    const models::GetUserQuotaByTargetQuery& query) override;
  Result<std::vector<models::UserQuotaDTO>> GetUserQuotas(const Context& ctx,
                                                          const models::GetUserQuotasQuery& query) override;
  Result<> UpdateUserQuota(const Context& ctx, const models::UpdateUserQuotaCmd& command) override;
  Result<models::GlobalQuotaDTO> GetGlobalQuotaByTarget(const Context& ctx,
                                                        const models::GetGlobalQuotaByTargetQuery& query) override;

  // stats.cpp
  Result<models::SystemStats> GetSystemStats(const Context& ctx) override;
  Result<models::AdminStats> GetAdminStats(const Context& ctx) override;
  Result<std::vector<models::NotifierUsageStats>> GetAlertNotifiersUsageStats(const Context& ctx) override;
  Result<std::vector<models::DataSourceStats>> GetDataSourceStats(const Context& ctx) override;
  Result<std::vector<models::DataSourceAccessStats>> GetDataSourceAccessStats(const Context& ctx) override;
  Result<models::SystemUserCountStats> GetSystemUserCountStats(const Context& ctx) override;

 private:
  // A friend because its last step, `RegisterPoolMetrics`, is private.
  friend Result<std::unique_ptr<SQLStore>> ProvideService(const Dependencies& dependencies);

  // Private, so that stores come from `New`, which can return an error where a constructor cannot.
  // The store takes over the engine and keeps its own copy of the database settings.
  SQLStore(const Dependencies& dependencies, DatabaseConfig dbCfg, std::unique_ptr<brelko::Engine> engine);

  // transactions.cpp
  Result<> RunTransaction(const Context& ctx, const sql::TxOptions& options, const DBTransactionFunc& work);
  void AnnounceCommit(const Context& ctx, DBSession& session);

  // startup.cpp
  Result<> EnsureMainOrgAndAdminUser(DBSession& session);
  // Called once, at the end of `ProvideService`. A store made by `New` alone exposes no pool
  // figures.
  void RegisterPoolMetrics();

  // user.cpp
  /// Fails with `user::ErrCaseInsensitive` if another user than this one has the address as his login. Users are found
  /// by address before login, so whoever takes such an address is taken for the other.
  Result<> CheckIsNobodysLogin(DBSession& session, std::string_view email, int64_t userID) const;

  // user_creation.cpp
  Result<user::User> InsertUser(DBSession& session, const user::CreateUserCommand& given);

  // A reference, not a copy: `Reset` sees changes made to the settings after the store was built.
  const setting::Cfg& cfg;
  localcache::CacheService* const cache;
  const registry::DatabaseMigrator& migrations;
  bus::Bus& bus;
  prom::Registry& metrics;
  // Gives the statistics their present moment. The connection pool goes by the system's clock
  // instead.
  tasks::Clock& clock;
  const log::Logger logger = log::New("sqlstore");

  // Fixed when the store is built, unlike `cfg`, so later changes to the [database] settings do
  // not reach it.
  const DatabaseConfig dbCfg;
  // Members are destroyed in reverse order, so the engine outlives the fields declared below it.
  const std::unique_ptr<brelko::Engine> engine;
  const std::unique_ptr<const migrator::Dialect> dialect;
  const std::unique_ptr<session::SessionDB> plainSession;
  // Their figures come from a lambda that refers to the engine's pool, so they stand below
  // `engine` and are let go before it closes.
  std::vector<std::shared_ptr<const prom::Collector>> poolCollectors;
  // Stands last because its initialiser uses `clock` and the store itself, which by then has all
  // its other fields.
  RoleCountMemo roleCounts{*this, clock};
};

/// The store ready for use: connected, migrated, and with a first administrator and organisation.
Result<std::unique_ptr<SQLStore>> ProvideService(const Dependencies& dependencies);

}  // namespace lumeris::sqlstore
