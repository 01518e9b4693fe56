#include "proxy/answers/defined_error.h"

#include <array>

namespace lumeris::answers {
namespace {

/// In the order of the ids.
constexpr std::array<std::string_view, 13> Formats = {
    "Failed to read cert files in %s.",
    "Failed to read cert file: %s.",
    "Invalid operation: %s",
    "Session does not exist: %s",
    "Access token fetch failed: %s",
    "Access token verify failed: %s",
    "Unknown API type: %s.",
    "Invalid API ID: %s.",
    "Access token not set.",
    "Failed to authenticate with specified access token.",
    "API instance (API Type: %s, API ID: %s) not found",
    "Failed to access to Ardentix inventory (detail: %s).",
    "Failed to configure TLS.",
};

}  // namespace

Error Get(ErrorID id, std::initializer_list<text::Arg> texts) {
  return errors::Of(DefinedError{id, text::FormatList(Formats.at(static_cast<size_t>(id) - 1), texts)});
}

}  // namespace lumeris::answers
