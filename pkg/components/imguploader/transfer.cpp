#include "pkg/components/imguploader/transfer.h"

namespace lumeris::imguploader {

Result<std::string> ReadAndClose(os::File file, const logging::Logger& log) {
  Result<std::string> content = io::ReadAll(file);
  if (const Result<> closed = file.Close(); !closed) {
    log.Warn("Failed to close file", "path", file.Path(), "err", closed.Err());
  }
  return content;
}

bool IsAccepted(const http::Response& response) {
  return response.StatusCode >= 200 && response.StatusCode <= 299;
}

Result<std::string> ReadRefusal(const http::Response& response) {
  constexpr size_t MaxSize = size_t{1} << 20;
  io::LimitedReader start(*response.Body, MaxSize);
  return io::ReadAll(start);
}

}  // namespace lumeris::imguploader
