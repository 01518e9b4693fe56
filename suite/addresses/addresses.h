#pragma once

#include <functional>
#include <string>
#include <string_view>

/// Where the product and its sign-on server are found, as the settings of the suite say.
namespace lumeris::addresses {

/// Any of these settings by its name, or "": `os::GetEnv`, or what a tool has read from the suite's files.
using Settings = std::function<std::string(std::string_view name)>;

/// LUMERIS_HOSTNAME, or else LUMERIS_INTERNAL_IP. Empty when neither is set.
std::string ProductHost(const Settings& settings);

/// Where browsers find the product: `GatewayURL` of its host and LUMERIS_APIGW_PORT.
std::string ProductURL(const Settings& settings);

/// As it stands before a port: an IPv6 address gets brackets if it has none.
std::string BracketedHost(std::string_view host);

/// "https://host:port" with `BracketedHost`, without the port if it is 443.
std::string GatewayURL(std::string_view host, std::string_view port);

/// VTR_URI, or else "https://" and LUMERIS_INTERNAL_IP, with one "/" at the end.
std::string SignOnServerURL(const Settings& settings);

/// The address of a server with exactly one "/" at its end.
std::string NormalizeURL(std::string_view url);

}  // namespace lumeris::addresses
