#pragma once

#include "base/testkit/captured_log.h"
#include "plugin-sdk/backend/log/log.h"

namespace lumeris::testkit {

/// While it lives, keeps what is written to the SDK's default logger.
class ScopedSDKLog {
 public:
  ScopedSDKLog() { backend::log::SetDefaultLogger(captured); }
  ScopedSDKLog(const ScopedSDKLog&) = delete;
  ScopedSDKLog& operator=(const ScopedSDKLog&) = delete;
  ~ScopedSDKLog() { backend::log::SetDefaultLogger(before); }

  std::vector<std::string> Lines() const { return captured.Lines(); }

 private:
  const logging::Logger& before = backend::log::DefaultLogger();
  const CapturedLog captured;
};

}  // namespace lumeris::testkit
