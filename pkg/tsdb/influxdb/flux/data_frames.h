#pragma once

#include <cstdint>
#include <string>

#include "base/io/io.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::flux {

/// A series has more points than are allowed.
struct MaxPointsExceededError {
  int64_t Count;  ///< How many it had by then.

  std::string Text() const;
};

/// Reads an answer into a frame for each series. Going over a limit ends the reading with an error. Whatever the error,
/// the frames read so far stand beside it.
backend::DataResponse ReadDataFrames(io::Reader& answer, int64_t maxPoints, int64_t maxSeries);

}  // namespace lumeris::flux
