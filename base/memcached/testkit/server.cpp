/*
 * Starts a real memcached on a free port, waits until it accepts connections, and asks it about
 * entries.
 */
#include "base/memcached/testkit/server.h"

#include "base/http/testkit/raw_client.h"
#include "base/net/dial.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::memcached::testkit {

// memcached refuses to run as root unless told so by "-u".
Server::Server() : process({.Arguments = {"memcached", "-u", "root", "-l", "127.0.0.1", "-p", port}}) {
  // memcached says when it listens only if it also logs every command.
  const CancelScope limited = Context::Background().WithTimeout(1min);
  while (!net::Dial(limited, net::Network::TCP, Address())) {
    // Fails the test when the minute is over, so a server that doesn't start can't block it.
    MUST(tasks::Sleep(limited, 5ms));
  }
}

int64_t Server::SecondsLeft(std::string_view key) const {
  http::testkit::RawClient client(Address());
  client.Send(text::Concat("mg ", key, " t\r\n"));
  const std::string line = client.ReadThrough("\r\n");
  // An answer "HD t3600" leaves "3600". A missing entry has no such field and fails the test.
  return MUST(text::ParseInt(text::TrimSpace(text::Cut(line, " t").After)));
}

}  // namespace lumeris::memcached::testkit
