#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/http/testkit/test_server.h"
#include "base/io/io.h"

namespace lumeris::http::testkit {

/// Plays a server: remembers what it is asked, and gives every request the same answer.
class Peer {
 public:
  explicit Peer(std::string body = "") : Body(std::move(body)) {}

  std::string URL() const { return server.URL(); }
  std::string Address() const { return server.Address(); }

  int Status = StatusOK;
  std::string Body;

  std::vector<std::string> Targets;  ///< Of all requests, with their parameters.
  Request Asked;                     ///< The last one.
  std::string AskedBody;

 private:
  void Serve(ResponseWriter& writer, Request& request) {
    Targets.push_back(request.RequestURI);
    Asked = request;
    AskedBody = request.Body ? MUST(io::ReadAll(*request.Body)) : "";
    writer.WriteHeader(Status);
    writer.Write(Body).Ignore();
  }

  const TestServer server{std::bind_front(&Peer::Serve, this)};
};

}  // namespace lumeris::http::testkit
