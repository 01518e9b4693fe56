#pragma once

// For tests of clients and of what they send through.

#include <optional>
#include <string>
#include <vector>

#include "base/http/round_tripper.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"

namespace lumeris::http::testkit {

/// A request for a client to send, under the background context.
Request OutgoingRequest(std::string_view method, std::string_view url, Header header = {}, std::string body = {});

/// The whole body of a response, or the failure to get either.
Result<std::string> BodyOf(const Result<Response>& response);

/// A request that is on its way while the test plays the other side. Destroying it cancels the request.
class Call {
 public:
  Call(Sender sender, Request request);

  void Cancel() { group.Cancel(); }

  /// Waits for the response, whose body can be read for as long as the call lives. Only once.
  Result<Response> Wait();

 private:
  std::optional<Result<Response>> outcome;
  tasks::Group group;
};

/// A body that the test feeds piece by piece while it is being sent. Closing the queue ends it.
class FedBody final : public io::Reader {
 public:
  Result<size_t> Read(std::span<char> buffer) override;

  /// Each must fit into the buffer with which it is read.
  tasks::Queue<std::string> Pieces{16};
};

/// The end of a chain of middlewares: keeps the requests that arrive and gives each the same answer. For one task.
class FakeTransport final : public RoundTripper {
 public:
  Result<Response> RoundTrip(Request request) override;

  int Status = 200;
  http::Header Header;
  std::string Body;
  std::optional<Error> Failure;

  std::vector<Request> Requests;
};

}  // namespace lumeris::http::testkit
