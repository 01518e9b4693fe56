/*
 * Reads and writes raw bytes on one connection. The reading methods fill a shared buffer until
 * they have enough and then cut their part off its front with Take.
 */
#include "base/http/testkit/raw_client.h"

#include "base/net/dial.h"
#include "base/tasks/clock.h"

namespace lumeris::http::testkit {

RawClient::RawClient(std::string_view address)
    : RawClient(MUST(net::Dial(Context::Background(), net::Network::TCP, address))) {}

RawClient::RawClient(std::unique_ptr<net::Conn> connected) : conn(std::move(connected)), input(*conn) {
  // Set once, so the minute runs from the construction and not from each wait.
  conn->SetDeadline(tasks::DeadlineAfter(1min));
}

void RawClient::Send(std::string_view bytes) {
  MUST(conn->Write(Context::Background(), bytes));
}

std::string RawClient::ReadThrough(std::string_view ending) {
  while (!input.Buffered().contains(ending)) {
    // An error counts as the end here.
    if (input.Fill(Context::Background()).Or(0) == 0) {
      errors::Fail("waited for %q, got only %q", ending, input.Buffered());
    }
  }
  // What follows the ending stays buffered for the next read.
  return Take(input.Buffered().find(ending) + ending.size());
}

std::string RawClient::Read(size_t count) {
  while (input.Buffered().size() < count && MUST(input.Fill(Context::Background())) > 0) {
  }
  return Take(count);
}

Result<std::string> RawClient::ReadToEnd() {
  while (TRY(input.Fill(Context::Background())) > 0) {
  }
  // Take cuts the count down to what is there.
  return Take(SIZE_MAX);
}

std::string RawClient::Take(size_t count) {
  std::string bytes(input.Buffered().substr(0, count));
  input.Consume(bytes.size());
  return bytes;
}

}  // namespace lumeris::http::testkit
