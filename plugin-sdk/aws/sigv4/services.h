#pragma once

#include <string_view>

#include "base/context/context.h"
#include "plugin-sdk/aws/sigv4/signature.h"

// The services that hand out temporary credentials. See credentials.h for the settings that they follow.

namespace lumeris::sigv4 {

Result<Credentials> FetchInstanceRole(const Context& ctx);

/// Whether the environment names a container's credentials service.
bool RunsInContainer();
Result<Credentials> FetchContainerRole(const Context& ctx);

Result<Credentials> AssumeRole(const Context& ctx, const Credentials& own, std::string_view roleARN,
                               std::string_view region);
Result<Credentials> AssumeRoleWithWebIdentity(const Context& ctx, std::string_view tokenFile, std::string_view roleARN,
                                              std::string_view region);

}  // namespace lumeris::sigv4
