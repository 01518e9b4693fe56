#include "pkg/server/testkit/console.h"

#include <mutex>

#include "base/text/strings.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/models/org.h"
#include "pkg/models/org_user.h"
#include "pkg/models/user.h"
#include "pkg/models/user_token_service.h"
#include "pkg/server/testkit/reference/api.h"
#include "pkg/server/wiring/wiring.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/model.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::testkit {

struct Console::State {
  State(const Options& options, const TempFolder& folder) {
    std::unique_ptr<net::Listener> listener = MUST(net::Listen({}, net::Network::TCP, "127.0.0.1:0"));
    address = listener->Addr().String();

    const State* first = options.Beside != nullptr ? options.Beside->state.get() : nullptr;
    clock = first != nullptr ? first->clock
                             : std::make_shared<ManualClock>(Time::FromUnix(tasks::Clock::System().Now().Unix()));
    if (first != nullptr && !options.IsForeign) {
      database = first->database;
      publicPort = first->publicPort;
    } else {
      database = sqlstore::testkit::MigratedDatabase(options.Driver);
      publicPort = text::Cut(address, ":").After;
    }

    setting::Cfg cfg = LoadCfg(Settings(options, folder));
    if (options.Beside == nullptr) {
      process.emplace(cfg);
    }
    graph = MUST(wiring::Initialize(std::move(cfg), {.Clock = options.RealTime ? tasks::Clock::System() : *clock,
                                                     .Metrics = metrics,
                                                     .Listener = std::move(listener)}));
  }

  std::string Settings(const Options& options, const TempFolder& folder) const {
    return text::Concat(sqlstore::testkit::DatabaseSettings(*database), "[paths]\ndata = ", folder / "data",
                        "\nplugins = ", folder / "plugins", "\nprovisioning = ", folder / "provisioning",
                        "\n[server]\nhttp_port = ", publicPort, "\n[", ini::DefaultSection, "]\n",
                        text::ReplaceAll(options.Settings, "{folder}", folder.Path()));
  }

  std::shared_ptr<sql::testkit::TestDatabase> database;
  std::shared_ptr<ManualClock> clock;
  std::string address;
  std::string publicPort;
  std::optional<ScopedProcessSettings> process;
  prom::Registry registry;
  metrics::Catalogue metrics{registry};
  std::unique_ptr<wiring::Graph> graph;
  std::once_flag started;
  std::optional<tasks::Group> running;
};

Console::Console(const Options& options) : state(std::make_unique<State>(options, Folder)), Clock(*state->clock) {}

Console::~Console() {
  if (state->running) {
    EXPECT_OK(Services().Server->Shutdown(Context::Background().WithTimeout(1min), "end of the test"));
    EXPECT_OK(state->running->Wait());
  }
}

void Console::Start() {
  // Early callers wait in the listener's queue, so nobody has to wait here.
  std::call_once(state->started, [this] {
    state->running.emplace().Start([this](const Context&) { return Services().Server->Run(); });
  });
}

wiring::Graph& Console::Services() const {
  return *state->graph;
}

const std::string& Console::Address() {
  Start();
  return state->address;
}

Account Console::Admin() const {
  const setting::Cfg& cfg = *Services().Cfg;
  return {MUST(Services().SQLStore->GetUserByLogin({}, {.LoginOrEmail = cfg.AdminUser})).ID, cfg.AdminUser,
          cfg.AdminPassword};
}

Account Console::NewUser(const std::string& login, std::string_view role, int64_t orgID) const {
  sqlstore::Store& store = *Services().SQLStore;
  const std::string password = "password of " + login;
  const user::User made = MUST(store.CreateUser(
      {}, {.Email = login + "@example.org", .Login = login, .Password = password, .SkipOrgSetup = true}));
  MUST(store.AddOrgUser({}, {.Role = roletype::RoleType(std::string(role)), .OrgId = orgID, .UserId = made.ID}));
  return {made.ID, login, password};
}

user::SignedInUser Console::Identity(const Account& account, int64_t orgID) const {
  const wiring::Graph& graph = Services();
  user::SignedInUser user = MUST(graph.Users->GetSignedInUser({}, {.UserId = account.ID, .OrgId = orgID}));
  user.Permissions[orgID] = MUST(graph.AccessService->GetUserPermissions({}, user, {.ReloadCache = true}));
  return user;
}

int64_t Console::NewOrg(std::string_view name) const {
  return MUST(Services().SQLStore->CreateOrgWithMember(name, Admin().ID)).Id;
}

Caller Console::Stranger() {
  Caller caller("http://" + Address());
  caller.Watch = [](std::string_view method, std::string_view target, const Answer& answer) {
    EXPECT_EQ(reference::API::Documented().Contradiction(method, target, answer.Status, answer.Body), "")
        << "is not in docs/api: " << method << " " << target << "\n"
        << testing::PrintToString(answer);
  };
  return caller;
}

Caller Console::As(const Account& account) {
  Caller browser = Stranger();
  browser.Cookies[Services().Cfg->LoginCookieName] =
      MUST(Services().AuthTokens->CreateToken({}, {.ID = account.ID}, std::nullopt, "")).UnhashedToken;
  return browser;
}

}  // namespace lumeris::testkit
