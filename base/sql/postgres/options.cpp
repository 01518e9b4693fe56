/*
 * Parses a data source with libpq into a map of options, resolves the host under a context, and
 * derives the time by which connecting must end. The map is what the later steps work on: the host
 * lookup takes it by value and returns it extended. An option that is missing and one that is
 * empty read alike, as "".
 */
#include "base/sql/postgres/options.h"

#include <libpq-fe.h>

#include <algorithm>
#include <climits>
#include <memory>

#include "base/net/errors.h"
#include "base/net/resolver.h"
#include "base/sql/postgres/postgres.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::sql::postgres {
namespace {

std::string Lookup(const Options& options, std::string_view key) {
  const auto found = options.find(key);
  return found != options.end() ? found->second : "";
}

// A leading '/' or '@' marks a Unix socket, which has no address to look up. A list with commas is
// left to libpq as it is.
bool IsSingleNetworkHost(std::string_view host) {
  return !host.empty() && !host.starts_with('/') && !host.starts_with('@') && !host.contains(',');
}

}  // namespace

Result<Options> ParseOptions(std::string_view dataSource) {
  // libpq's own complaint is not asked for: it quotes the text, and so perhaps the password.
  const std::unique_ptr<PQconninfoOption, decltype(&PQconninfoFree)> parsed(
      PQconninfoParse(std::string(dataSource).c_str(), nullptr), PQconninfoFree);
  if (!parsed) {
    return errors::New("postgres: the connection string is malformed or has an unknown option");
  }
  Options options;
  for (const PQconninfoOption* option = parsed.get(); option->keyword != nullptr; option++) {
    // Options that the text does not set have no value. Leaving them out lets `NewConnector` fill
    // in its defaults with try_emplace.
    if (option->val != nullptr) {
      options[option->keyword] = option->val;
    }
  }
  return options;
}

Result<std::string> DatabaseName(std::string_view dataSource) {
  return Lookup(TRY(ParseOptions(dataSource)), "dbname");
}

Result<Options> WithHostAddresses(const Context& ctx, Options options) {
  const std::string host = Lookup(options, "host");
  if (!IsSingleNetworkHost(host) || !Lookup(options, "hostaddr").empty()) {
    return options;
  }
  // The two lists pair up; the name stays for the check of the server's certificate.
  const std::vector<net::IP> addresses = TRY_OR(net::LookupIP(ctx, host), net::NewOpError("dial", "tcp", "", error));
  // A host "db" with the addresses A and B gives hostaddr "A,B" and host "db,db"; libpq refuses
  // lists of different lengths.
  options["hostaddr"] = text::Join(addresses, ",", [](const net::IP& address) { return address.String(); });
  options["host"] = text::Join(std::vector(addresses.size(), host), ",");
  return options;
}

Instant ConnectDeadline(const Options& options) {
  const int64_t seconds = std::min<int64_t>(text::ParseIntClamped(Lookup(options, "connect_timeout")), INT_MAX);
  // Zero or a negative number sets no deadline.
  return seconds > 0 ? tasks::DeadlineAfter(std::chrono::seconds(seconds)) : Never;
}

}  // namespace lumeris::sql::postgres
