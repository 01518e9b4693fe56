#pragma once

// What servers and clients share of their use of the HTTP/2 library. For .cpp files only.

#include <nghttp2/nghttp2.h>

#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::http::wire {

inline std::string_view AsText(const uint8_t* bytes, size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

/// Points into `fields`. The library copies the texts and does not change them.
inline std::vector<nghttp2_nv> AsPairs(std::span<const std::pair<std::string, std::string>> fields) {
  const auto bytesOf = [](const std::string& text) {
    return reinterpret_cast<uint8_t*>(const_cast<char*>(text.data()));
  };
  std::vector<nghttp2_nv> pairs;
  pairs.reserve(fields.size());
  for (const auto& [name, value] : fields) {
    pairs.push_back({bytesOf(name), bytesOf(value), name.size(), value.size(), NGHTTP2_NV_FLAG_NONE});
  }
  return pairs;
}

inline bool EndsStream(const nghttp2_frame& frame) {
  const bool carriesMessage = frame.hd.type == NGHTTP2_HEADERS || frame.hd.type == NGHTTP2_DATA;
  return carriesMessage && (frame.hd.flags & NGHTTP2_FLAG_END_STREAM) != 0;
}

/// The frames that the session has ready, as many as are worth one write.
inline Result<std::string> TakeOutput(nghttp2_session* session) {
  constexpr size_t BatchSize = 64 * 1024;
  std::string output;
  while (output.size() < BatchSize) {
    const uint8_t* bytes = nullptr;
    const ssize_t size = nghttp2_session_mem_send(session, &bytes);
    if (size < 0) {
      return errors::Format("http2: %s", nghttp2_strerror(static_cast<int>(size)));
    }
    if (size == 0) {
      break;
    }
    output += AsText(bytes, static_cast<size_t>(size));
  }
  return output;
}

}  // namespace lumeris::http::wire
