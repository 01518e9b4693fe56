#include "base/http/testkit/calls.h"

#include "base/http/status.h"

namespace lumeris::http::testkit {

Request OutgoingRequest(std::string_view method, std::string_view url, Header header, std::string body) {
  Request request = MUST(NewRequest(Context::Background(), method, url, std::move(body)));
  request.Header = std::move(header);
  return request;
}

Result<std::string> BodyOf(const Result<Response>& response) {
  TRY(response.Status());
  return io::ReadAll(*response->Body);
}

Call::Call(Sender sender, Request request) : group(request.Context) {
  group.Start([this, sender = std::move(sender), request = std::move(request)](const Context& ctx) -> Result<> {
    // The group's context replaces the request's, so that Cancel reaches the round trip. Its
    // failure is kept as an outcome and doesn't fail the task.
    outcome.emplace(sender->RoundTrip(request.WithContext(ctx)));
    return {};
  });
}

Result<Response> Call::Wait() {
  TRY(group.Wait());
  return std::move(*outcome);
}

Result<size_t> FedBody::Read(std::span<char> buffer) {
  const Result<std::string> piece = Pieces.Receive(Context::Background().WithTimeout(1min));
  if (piece.Is(tasks::ErrQueueClosed)) {
    // Zero bytes mean the end of the body, so an empty piece would end it too.
    return size_t{0};
  }
  return TRY(piece).copy(buffer.data(), buffer.size());
}

Result<Response> FakeTransport::RoundTrip(Request request) {
  // Recorded first, so that requests answered with a failure are kept as well.
  Requests.push_back(std::move(request));
  if (Failure) {
    return *Failure;
  }
  return Response{.StatusCode = Status,
                  .Status = text::Format("%d %s", Status, StatusText(Status)),
                  .Header = Header,
                  .Body = std::make_unique<io::StringReader>(Body),
                  .ContentLength = std::ssize(Body)};
}

}  // namespace lumeris::http::testkit
