#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/sql/testkit/databases.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "pkg/server/testkit/caller.h"
#include "pkg/server/wiring/graph.h"

namespace lumeris::user {
struct SignedInUser;
}

/// The whole server inside a test: the real wiring, chain, guards and services, on a free port and a database of its
/// own.
///
///     class TeamsAPITest : public testkit::ConsoleTest {};
///     ON_ALL_DATABASES(TeamsAPITest);
///
///     TEST_P(TeamsAPITest, EditorsMakeNoTeams) {
///       const testkit::Account editor = console.NewUser("edna", "Editor");
///       EXPECT_THAT(console.As(editor).Post("/api/teams", R"({"name":"a"})"), testkit::Answered(403));
namespace lumeris::testkit {

inline constexpr int64_t MainOrgID = 1;

struct Account {
  int64_t ID = 0;
  std::string Login;
  std::string Password;
};

class Console {
 public:
  struct Options {
    std::string_view Driver = "sqlite3";
    /// In ini form, on top of the shipped settings. "{folder}" stands for the path of `Folder`.
    std::string Settings;
    /// Makes this a second server of that one's installation: on its database, with its address and clock.
    Console* Beside = nullptr;
    /// Gives this server an installation of its own all the same: it shares only the clock with `Beside`.
    bool IsForeign = false;
    /// The services get the system's clock, and `Clock` moves nothing.
    bool RealTime = false;
  };

  /// Builds every service; a failure of that throws with its error. Unless it stands beside another, its settings
  /// are those of `setting::Process()` while it lives, so a test has one such at a time.
  explicit Console(const Options& options);
  explicit Console(std::string settings = "") : Console(Options{.Settings = std::move(settings)}) {}

  /// Stops the server as a signal would. A failure of its run fails the test.
  ~Console();

  /// Runs the HTTP server and the other background services. Whatever needs them calls it, so only a test that wants
  /// them without a request does. A test adds its own routes and middlewares before.
  void Start();

  /// The services, for what a test sets up or looks at behind the API.
  wiring::Graph& Services() const;

  /// "127.0.0.1:port".
  const std::string& Address();

  /// The first administrator, who is the Admin of "Main Org.".
  Account Admin() const;

  /// A member of one organisation, whose address is the login at example.org.
  Account NewUser(const std::string& login, std::string_view role = "Viewer", int64_t orgID = MainOrgID) const;

  /// Who the services see when the account calls, with its present permissions. Only after `RegisterFixedRoles` does it
  /// have those of its basic role.
  user::SignedInUser Identity(const Account& account, int64_t orgID = MainOrgID) const;

  /// With the first administrator as its Admin.
  int64_t NewOrg(std::string_view name) const;

  /// A browser without a session.
  Caller Stranger();

  /// A browser with a new session of that user.
  Caller As(const Account& account);

  /// Holds the server's data folder, "data", and the ones for installed plug-ins, "plugins", and for provisioning
  /// files, "provisioning". The last two don't exist.
  const TempFolder Folder;

 private:
  struct State;
  const std::unique_ptr<State> state;

 public:
  /// What the services take the time from. It starts at the present second and moves only when the test says so.
  ManualClock& Clock;
};

/// A fixture for `ON_ALL_DATABASES`.
class ConsoleTest : public ::testing::TestWithParam<std::string_view> {
 protected:
  explicit ConsoleTest(std::string settings = "") : console({.Driver = GetParam(), .Settings = std::move(settings)}) {}

  const Context ctx;
  Console console;
};

}  // namespace lumeris::testkit
