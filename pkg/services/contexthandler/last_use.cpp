#include "pkg/services/contexthandler/last_use.h"

#include "base/errors/guard.h"
#include "base/tasks/clock.h"
#include "base/time/time.h"
#include "pkg/infra/log/log.h"

namespace lumeris::contexthandler {
namespace {

/// No request ends these writes, and the shutdown waits for them, so a database that hangs must not hold them for ever.
constexpr Duration WriteTimeout = 30s;

constexpr std::string_view WriteFailed = "failed to update last use date for api key";

}  // namespace

void LastUseStamps::Stamp(int64_t keyID, const log::Logger& logger) {
  if (!Claim(keyID)) {
    return;
  }
  const bool started = writes.Start([this, keyID, logger](const Context& ctx) -> Result<> {
    Write(ctx, keyID, logger);
    return {};
  });
  if (!started) {
    Release(keyID);
    logger.Warn(WriteFailed, "id", keyID);
  }
}

bool LastUseStamps::Claim(int64_t keyID) {
  const std::lock_guard lock(mutex);
  if (const int64_t now = clock.Now().Unix(); now != second) {
    second = now;
    claimed.clear();
  }
  return claimed.insert(keyID).second;
}

void LastUseStamps::Release(int64_t keyID) {
  const std::lock_guard lock(mutex);
  claimed.erase(keyID);
}

void LastUseStamps::Write(const Context& ctx, int64_t keyID, const log::Logger& logger) {
  const CancelScope limited = ctx.WithTimeout(WriteTimeout);
  const Result<> written = errors::Guard([&] { return update(limited, keyID); });
  if (written) {
    return;
  }
  Release(keyID);
  if (written.Err().As<errors::Caught>() != nullptr) {
    logger.Error("api key authentication panic", "err", written.Err());
  } else {
    logger.Warn(WriteFailed, "id", keyID, "err", written.Err());
  }
}

}  // namespace lumeris::contexthandler
