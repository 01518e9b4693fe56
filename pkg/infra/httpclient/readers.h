#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "base/io/io.h"

namespace lumeris::httpclient {

inline constexpr errors::Named ErrResponseBodyTooLarge{"http: response body too large"};

using CloseCallbackFunc = std::function<void(int64_t bytesRead)>;

/// A body that, when it is destroyed, tells `callback` how much was read of it. Neither may be null.
std::unique_ptr<io::Reader> CountBytesReader(std::unique_ptr<io::Reader> body, CloseCallbackFunc callback);

/// A body that gives at most `limit` bytes. Where there are more, every read after those fails with
/// `ErrResponseBodyTooLarge` as its cause.
std::unique_ptr<io::Reader> MaxBytesReader(std::unique_ptr<io::Reader> body, int64_t limit);

}  // namespace lumeris::httpclient
