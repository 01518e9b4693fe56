/*
 * Formats a record before it takes the lock, then writes the line in full, so that lines of
 * different threads don't mix.
 */
#include "pkg/infra/log/stream_output.h"

#include <unistd.h>

#include <cerrno>

#include "base/os/error.h"

namespace lumeris::log {

Result<> StreamOutput::Log(Record record) {
  const std::string line = TRY(format(record));
  std::scoped_lock lock(mutex);
  for (std::string_view rest = line; !rest.empty();) {
    const ssize_t written = write(descriptor, rest.data(), rest.size());
    // After a partial write the loop goes on with the rest.
    if (written >= 0) {
      rest.remove_prefix(static_cast<size_t>(written));
    } else if (errno != EINTR) {
      return os::LastError("write");
    }
  }
  return {};
}

}  // namespace lumeris::log
