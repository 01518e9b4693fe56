#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/logging/logger.h"

namespace lumeris::social {

/// The payload of a token in the compact form, inflated where the header says "zip". The signature is not looked at.
/// When there is none to be had, the log says why, without the token.
std::optional<std::string> ReadIDTokenPayload(std::string_view token, const logging::Logger& logger);

}  // namespace lumeris::social
