/*
 * Wraps response bodies in readers that own them and pass reads on, one counting the bytes and the
 * other cutting them off at a limit. The count is reported on destruction, whereas the limiter
 * remembers its first failure and repeats it.
 */
#include "pkg/infra/httpclient/readers.h"

#include <algorithm>
#include <utility>

namespace lumeris::httpclient {
namespace {

class CountingReader final : public io::Reader {
 public:
  CountingReader(std::unique_ptr<io::Reader> body, CloseCallbackFunc callback)
      : body(std::move(body)), callback(std::move(callback)) {}
  // Reports even if the body was not read to its end. The callback must not throw, since that
  // would end the process from a destructor.
  ~CountingReader() override { callback(counter); }

  Result<size_t> Read(std::span<char> buffer) override {
    // A failed read returns here and adds nothing to the count.
    const size_t count = TRY(body->Read(buffer));
    counter += static_cast<int64_t>(count);
    return count;
  }

 private:
  const std::unique_ptr<io::Reader> body;
  const CloseCallbackFunc callback;
  int64_t counter = 0;
};

class LimitingReader final : public io::Reader {
 public:
  // A negative limit allows as little as 0 does, but the error message shows it as given.
  LimitingReader(std::unique_ptr<io::Reader> body, int64_t limit)
      : body(std::move(body)), limit(limit), allowed(static_cast<uint64_t>(std::max<int64_t>(limit, 0))) {}

  Result<size_t> Read(std::span<char> buffer) override {
    TRY(health);
    // One byte more than is allowed tells a body that is too large from one that just fits.
    const Result<size_t> count = body->Read(buffer.first(std::min<uint64_t>(buffer.size(), allowed + 1)));
    // The body's own error is kept as well, so later reads do not touch the body again.
    if (!count) {
      health = count.Err();
      return count;
    }
    if (*count <= allowed) {
      allowed -= *count;
      return count;
    }
    health = errors::Format("error: %w, response limit is set to: %d", ErrResponseBodyTooLarge, limit);
    // Returning 0 bytes would look like the end of the body, so the failure is given at once.
    if (allowed == 0) {
      return health.Err();
    }
    // With a limit of 9 and ten bytes read, 9 are returned now and the next read fails.
    return std::exchange(allowed, 0);
  }

 private:
  const std::unique_ptr<io::Reader> body;
  const int64_t limit;
  // Unsigned, so that adding 1 cannot overflow even when the limit is INT64_MAX.
  uint64_t allowed;
  Result<> health;
};

}  // namespace

std::unique_ptr<io::Reader> CountBytesReader(std::unique_ptr<io::Reader> body, CloseCallbackFunc callback) {
  if (!body || !callback) {
    errors::Fail("a counting reader needs a body and a callback");
  }
  return std::make_unique<CountingReader>(std::move(body), std::move(callback));
}

std::unique_ptr<io::Reader> MaxBytesReader(std::unique_ptr<io::Reader> body, int64_t limit) {
  return std::make_unique<LimitingReader>(std::move(body), limit);
}

}  // namespace lumeris::httpclient
