#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/http/testkit/test_server.h"

namespace lumeris::launch_service::testkit {

/// Stands in for an Ardentix server: lists the storage systems that it monitors, and runs database queries over its
/// objects. It takes only what the launcher may send; anything else is 400, and another token 401.
class ArdentixServer {
 public:
  /// An object of the type before the "#" in its signature.
  struct Object {
    std::string Signature;
    std::string StorageSerial{};                      ///< Of the system that it is a part of.
    std::map<std::string, std::string> Attributes{};  ///< Beside "__sig__".
  };

  struct Options {
    std::function<bool(std::string_view token)> AcceptsToken;
    bool TLS = false;
  };

  explicit ArdentixServer(std::string token = "token");
  explicit ArdentixServer(Options options);

  std::string URL() const { return server.URL() + "/ardentix"; }
  /// The certificate to trust, with TLS.
  const std::string& Root() const { return server.Root(); }

  void AddStorage(std::string_view instanceName, std::string_view serial);
  void AddObject(Object object);

  /// From now on `handler` answers all requests, whose bodies have been read.
  using Handler = std::function<void(http::ResponseWriter& writer, http::Request& request, std::string_view body)>;
  void Override(Handler handler);
  void Override(int status, std::string body);

  /// How many requests came since the last call.
  size_t TakeCount();

 private:
  void Serve(http::ResponseWriter& writer, http::Request& request);
  std::string ListStorages() const;
  /// The answer to a query; "" when it is none.
  std::string Execute(std::string_view body) const;

  http::testkit::TestServer Listen(bool tls);

  const std::function<bool(std::string_view token)> acceptsToken;
  mutable std::mutex mutex;
  std::vector<std::pair<std::string, std::string>> storages;
  std::vector<Object> objects;
  Handler override;
  size_t count = 0;

  const http::testkit::TestServer server;
};

}  // namespace lumeris::launch_service::testkit
