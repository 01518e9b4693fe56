/*
 * Decides for a URL whether its request goes through a proxy, and through which. `ProxyByRules`
 * parses the settings once and returns a function that holds the results. Each call of that
 * function reduces the URL to a `Target`, lets local hosts and exemptions go direct, and otherwise
 * chooses by scheme. An empty optional means a direct connection; a setting that can't be used is
 * an error.
 */
#include "base/http/proxy/forward_proxy.h"

#include <algorithm>
#include <vector>

#include "base/http/client/route.h"
#include "base/net/address.h"
#include "base/os/environment.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

/// The host and port of a URL, in the form in which they are compared.
struct Target {
  // `Address` is parsed from `Name`, so `Name` must stay declared before it. One dot at the end is
  // dropped: "Example.com." and "example.com" compare as equal.
  explicit Target(const url::URL& url)
      : Name(text::AsciiLower(text::TrimSuffix(url.Hostname(), "."))),
        Address(net::ParseIP(Name)),
        Port(client::PortOf(url)) {}

  bool IsLocal() const { return Name == "localhost" || (Address && Address->IsLoopback()); }

  std::string Name;
  std::optional<net::IP> Address;
  std::string_view Port;
};

/// One entry of a NO_PROXY list.
class Exemption {
 public:
  explicit Exemption(std::string_view entry) {
    // A network covers just hosts that are written as addresses, on any port; names are not
    // resolved for it.
    if (const Result<net::IPNet> parsed = net::ParseCIDR(entry)) {
      network = *parsed;
      return;
    }
    // An entry that doesn't split into host and port is taken as a host alone, without the
    // brackets of an IPv6 address. Its port stays empty, which stands for all ports.
    const net::HostPort parts = net::SplitHostPort(entry).Or({.Host = std::string(text::Trim(entry, "[]"))});
    port = parts.Port;
    address = net::ParseIP(parts.Host);

    std::string_view name = text::TrimSuffix(parts.Host, ".");
    // "*.example.com" and ".example.com" cover only the names below the domain, "example.com"
    // covers the domain as well. A lone "*" has neither prefix and is kept for `CoversHost`.
    onlyBelow = text::ConsumePrefix(name, "*.") || text::ConsumePrefix(name, ".");
    domain = text::AsciiLower(name);
  }

  bool Covers(const Target& target) const {
    if (network) {
      return target.Address && network->Contains(*target.Address);
    }
    return (port.empty() || port == target.Port) && CoversHost(target);
  }

 private:
  bool CoversHost(const Target& target) const {
    if (domain == "*") {
      return true;
    }
    if (address || target.Address) {
      return address == target.Address;
    }
    // The dot before the domain keeps "example.com" from covering "badexample.com".
    return target.Name.ends_with("." + domain) || (!onlyBelow && target.Name == domain);
  }

  std::optional<net::IPNet> network;
  std::optional<net::IP> address;
  std::string domain;
  bool onlyBelow = false;
  std::string port;
};

Result<std::optional<url::URL>> ParseProxy(std::string_view setting) {
  if (setting.empty()) {
    return std::nullopt;
  }
  Result<url::URL> proxy = url::Parse(text::Concat(setting.contains("://") ? "" : "http://", setting));
  if (!proxy || proxy->Hostname().empty()) {
    return errors::New("invalid proxy address");  // Without the text, which may hold a password.
  }
  return std::move(*proxy);
}

std::string Variable(std::string_view name) {
  const std::string value = os::GetEnv(name);
  // An empty variable counts as unset, so the name in lower case gets its turn.
  return value.empty() ? os::GetEnv(text::AsciiLower(name)) : value;
}

}  // namespace

ProxyFunc ProxyByRules(const ProxyRules& rules) {
  std::vector<Exemption> exemptions;
  for (const std::string& entry : text::FieldsBy(rules.NoProxy, ", \t")) {
    exemptions.emplace_back(entry);
  }
  // A malformed setting does not fail here: its error is kept and returned for each URL that would
  // need that proxy. Exempt hosts and the other scheme go on working.
  return [forPlain = ParseProxy(rules.HTTPProxy), forSecure = ParseProxy(rules.HTTPSProxy),
          exemptions = std::move(exemptions)](const url::URL& url) -> Result<std::optional<url::URL>> {
    const Target target(url);
    const auto covers = [&](const Exemption& exemption) { return exemption.Covers(target); };
    if (target.IsLocal() || std::ranges::any_of(exemptions, covers)) {
      return std::nullopt;
    }
    return url.Scheme == "https" ? forSecure : forPlain;
  };
}

ProxyFunc ProxyFromEnvironment() {
  // The variables are read now, so later changes to the environment don't reach the returned
  // function.
  return ProxyByRules(
      {.HTTPProxy = Variable("HTTP_PROXY"), .HTTPSProxy = Variable("HTTPS_PROXY"), .NoProxy = Variable("NO_PROXY")});
}

}  // namespace lumeris::http
