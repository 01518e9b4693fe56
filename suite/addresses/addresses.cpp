#include "suite/addresses/addresses.h"

#include "base/net/address.h"
#include "base/text/strings.h"

namespace lumeris::addresses {
namespace {

constexpr std::string_view UsualPort = "443";
constexpr std::string_view InternalIPKey = "LUMERIS_INTERNAL_IP";

}  // namespace

std::string ProductHost(const Settings& settings) {
  std::string name = settings("LUMERIS_HOSTNAME");
  return name.empty() ? settings(InternalIPKey) : name;
}

std::string ProductURL(const Settings& settings) {
  return GatewayURL(ProductHost(settings), settings("LUMERIS_APIGW_PORT"));
}

std::string BracketedHost(std::string_view host) {
  const bool needsBrackets = host.contains(':') && net::ParseIP(host);
  return needsBrackets ? text::Concat("[", host, "]") : std::string(host);
}

std::string GatewayURL(std::string_view host, std::string_view port) {
  std::string url = text::Concat("https://", BracketedHost(host));
  return port == UsualPort ? url : text::Concat(url, ":", port);
}

std::string SignOnServerURL(const Settings& settings) {
  const std::string uri = settings("VTR_URI");
  return NormalizeURL(uri.empty() ? GatewayURL(settings(InternalIPKey), UsualPort) : uri);
}

std::string NormalizeURL(std::string_view url) {
  return text::Concat(text::TrimRight(url, "/"), "/");
}

}  // namespace lumeris::addresses
