#pragma once

#include <functional>
#include <string>

#include "base/http/testkit/test_server.h"
#include "base/io/io.h"
#include "base/tasks/queue.h"

namespace lumeris::ngalert::sender::testkit {

/// An alert manager of somebody else's, which keeps what it is sent.
class AlertReceiver {
 public:
  struct Post {
    http::Request Request;
    std::string Body;
  };

  /// "http://127.0.0.1:PORT".
  std::string URL() const { return server.URL(); }
  std::string Address() const { return server.Address(); }

  /// The next post. Throws when none comes for a minute.
  Post Next() { return MUST(posts.Receive(Context().WithTimeout(60s))); }

 private:
  void Serve(http::ResponseWriter& writer, http::Request& request) {
    std::string body = MUST(io::ReadAll(*request.Body));
    MUST(posts.Send(request.Context, {request, std::move(body)}));
    writer.WriteHeader(http::StatusOK);
  }

  tasks::Queue<Post> posts{1000};
  const http::testkit::TestServer server{std::bind_front(&AlertReceiver::Serve, this)};
};

}  // namespace lumeris::ngalert::sender::testkit
