#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

/// The one source of randomness: cryptographically secure, seeded by the operating system, safe on any thread.
/// Nothing can go on safely without it, so these functions throw should it ever break.
namespace lumeris::crypto {

inline constexpr std::string_view Alphanumerics = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

void FillRandom(std::span<std::byte> buffer);
std::string RandomBytes(size_t count);
uint64_t RandomUint64();

/// Uniform from 0 up to, but not including, `bound`, which must not be 0.
uint64_t RandomBelow(uint64_t bound);

/// Uniform from 0 up to, but not including, 1.
double RandomFraction();

/// `length` characters, each a random byte modulo the size of `alphabet` (1 to 256 characters).
std::string RandomText(size_t length, std::string_view alphabet = Alphanumerics);

/// A version 4 UUID in lower case: "f47ac10b-58cc-4372-a567-0e02b2c3d479".
std::string NewUuid();

/// 14 random letters, digits, "_" and "-": 84 bits, unique across restarts and instances without any coordination.
std::string NewShortId();

}  // namespace lumeris::crypto
