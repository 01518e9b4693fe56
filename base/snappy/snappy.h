#pragma once

#include <string>
#include <string_view>

namespace lumeris::snappy {

/// In the block format, which holds no checksum and can't be streamed.
std::string Compress(std::string_view data);

}  // namespace lumeris::snappy
