#pragma once

#include <string>
#include <string_view>

/// Broken algorithms that old login protocols are made of. Never for anything of our own.
namespace lumeris::crypto {

std::string Md4(std::string_view data);

/// One block of 8 bytes under a key of 8 bytes, whose parity bits don't count.
std::string DesEncryptBlock(std::string_view key, std::string_view block);

}  // namespace lumeris::crypto
