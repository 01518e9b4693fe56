#pragma once

// The form in which frames cross between the server and plug-in processes: one Apache Arrow IPC file for each.
//
// Times are timestamps of nanoseconds, JSON cells are binary. The schema's metadata holds "name", "refId" and "meta";
// that of a field "name", "labels" and "config".

#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::data {

/// Equal frames give equal bytes. A time outside the years 1678 to 2262 becomes the nearest that nanoseconds can count.
/// Fails for fields of different lengths, for metadata that JSON cannot hold, and for a column of more than 2 GiB of
/// text.
Result<std::string> MarshalArrow(const Frame& frame);
Result<std::vector<std::string>> MarshalArrow(const Frames& frames);

/// Takes any bytes. The frame keeps nothing of them, and its size stays within a fixed multiple of theirs. Its times
/// are in the local zone.
Result<FramePtr> UnmarshalArrowFrame(std::string_view file);

/// `files` is any list of texts.
template <class Files = std::vector<std::string>>
Result<Frames> UnmarshalArrowFrames(const Files& files) {
  Frames frames;
  for (const std::string_view file : files) {
    frames.push_back(TRY(UnmarshalArrowFrame(file)));
  }
  return frames;
}

}  // namespace lumeris::data
