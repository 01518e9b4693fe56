#pragma once

#include <string>
#include <string_view>

#include "admin-tools/command/suite_files.h"
#include "base/http/client.h"

// The product's entry in the registry of the sign-on server, and what the suite's files say about that server.
// `properties` are always those of `LoadAllLumerisProperties`, in which the caller may have changed some.

namespace lumeris::command {

/// Where users find the product: its name, or else its address. Fails when it has neither.
Result<std::string> TalvikHost(const Properties& properties);

/// "https://host:port", without the usual port. Fails when that leads to another host, as it does for a `host` with a
/// scheme, a port or quotes. An IPv6 address may have brackets, and `port` may be empty.
Result<std::string> PublicUri(std::string_view host, std::string_view port);

/// A context with a token for the product itself.
Result<Context> GetAccessTokenByClientCredentials(const Tool& tool, const Properties& properties);

/// Makes or updates the entry, and writes the answers of the server into the suite's files. `vtrBaseUri` ends with one
/// "/", and the context carries a token for the registry.
Result<> IntegrateLumerisIntoVtr(const Tool& tool, const Context& ctx, std::string_view vtrBaseUri,
                                 const Properties& properties);

/// Lets the product be found elsewhere, as `properties` say already: first its entry changes, if it has one, and then
/// the files.
Result<> UpdateLumerisConfig(const Tool& tool, const Properties& properties, bool isRegistered,
                             const std::vector<FileChange>& changes);

/// Whether the product is registered with a sign-on server that was installed with it on this machine. `currentHost` is
/// the product's name so far.
Result<bool> IsPairedWithInternalOvfVtr(const Tool& tool, std::string_view currentHost, const Properties& properties);

// A sign-on server that was installed with the product on this machine follows its changes. Without one nothing
// happens.
Result<> ChangeOvfVtrPortNumber(const Tool& tool, const std::string& newPortNumber);
Result<> ChangeOvfVtrHostName(const Tool& tool, const std::string& newHostName);

}  // namespace lumeris::command
