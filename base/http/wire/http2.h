#pragma once

// What servers and clients share of their use of the HTTP/2 library. For .cpp files only.

#include <nghttp2/nghttp2.h>

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::http::wire {

/// What a field counts for beyond its name and value (RFC 9113, section 6.5.2).
inline constexpr size_t FieldOverhead = 32;

/// How often one task takes output and writes it, before it leaves the rest to the event loop.
inline constexpr int BatchesPerFlush = 4;

inline Result<> Check(int code) {
  if (code != 0) {
    return errors::Format("http2: %s", nghttp2_strerror(code));
  }
  return {};
}

inline std::shared_ptr<nghttp2_session_callbacks> NewCallbacks() {
  nghttp2_session_callbacks* callbacks = nullptr;
  MUST(Check(nghttp2_session_callbacks_new(&callbacks)));
  return {callbacks, nghttp2_session_callbacks_del};
}

/// For a session that opens the flow-control windows again by itself, as its readers get on.
inline std::shared_ptr<nghttp2_option> NewOptions() {
  nghttp2_option* options = nullptr;
  MUST(Check(nghttp2_option_new(&options)));
  nghttp2_option_set_no_auto_window_update(options, 1);
  nghttp2_option_set_no_closed_streams(options, 1);
  return {options, nghttp2_option_del};
}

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
      return Check(static_cast<int>(size)).Err();
    }
    if (size == 0) {
      break;
    }
    output += AsText(bytes, static_cast<size_t>(size));
  }
  return output;
}

}  // namespace lumeris::http::wire
