#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::sql::testkit {

/// The account that may do everything on a test server, without a password.
std::string Administrator(std::string_view driver);

/// The connection text for a database of the server at "address:port"; without a name, for the server itself.
std::string DataSourceOf(std::string_view driver, std::string_view host, std::string_view database = "");

/// A PostgreSQL ("postgres") or MariaDB ("mysql") server of its own, for tests that stop it or set it up differently.
/// It takes seconds to make one; all other tests share the servers behind `TestDatabase`.
class Server {
 public:
  /// Not running yet.
  explicit Server(std::string_view driver);
  ~Server();

  /// Writes a file that only the server may read, and returns its path. Call it while the server is not running.
  std::string WriteFile(std::string_view name, std::string_view content) const;

  /// Returns when it takes connections. The options go to the server's program. Data and port stay from run to run.
  void Start(const std::vector<std::string>& options = {});
  /// Cuts its clients off and returns when it has gone.
  void Stop();

  /// Stops all its processes, so that it takes connections and statements but answers nothing.
  void Freeze() const;
  void Thaw() const;

  /// "127.0.0.1:port"
  std::string Host() const;
  /// Of a database that always exists.
  std::string DataSource() const;

 private:
  void SignalChildren(int number) const;

  const std::string driver;
  const int port = lumeris::testkit::FreePort();
  const lumeris::testkit::TempFolder folder;
  std::optional<lumeris::testkit::Process> process;
};

}  // namespace lumeris::sql::testkit
