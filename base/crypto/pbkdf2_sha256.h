#pragma once

#include <string>
#include <string_view>

namespace lumeris::crypto::library {

/// `Pbkdf2` over SHA-256, which every password check and every stored secret pays for.
std::string Pbkdf2Sha256(std::string_view password, std::string_view salt, int iterations, size_t size);

}  // namespace lumeris::crypto::library
