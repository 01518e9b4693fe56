#pragma once

#include <mutex>

#include "pkg/infra/log/formats.h"

namespace lumeris::log {

/// Writes records to a descriptor that it does not own, each with one write and past the C library's buffers.
class StreamOutput final : public Output {
 public:
  static constexpr int StandardOutput = 1;
  static constexpr int StandardError = 2;

  StreamOutput(int descriptor, Formatter format) : descriptor(descriptor), format(format) {}

  Result<> Log(Record record) override;

 private:
  const int descriptor;
  const Formatter format;
  std::mutex mutex;  // A pipe may take a long line in pieces.
};

}  // namespace lumeris::log
