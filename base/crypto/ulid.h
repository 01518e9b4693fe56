#pragma once

#include <string>

namespace lumeris {
class Time;
}

namespace lumeris::crypto {

/// A ULID of this moment: 26 digits and capital letters, the first 10 for the milliseconds since 1970, the others for
/// 80 random bits. Later ones sort after earlier ones.
std::string NewUlid(const Time& now);

}  // namespace lumeris::crypto
