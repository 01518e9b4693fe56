/*
 * Marks failures as worth another attempt by wrapping them in a type that `IsRetryable` looks for,
 * and keeps an integration's latest attempt under a mutex.
 */
#include "alertmanager/notify/integration.h"

namespace lumeris::alertmanager::notify {
namespace {

struct RetryableFailure {
  Error Failure;

  std::string Text() const { return std::string(Failure.Text()); }
  Error Cause() const { return Failure; }
};

}  // namespace

Error Retryable(Error failure) {
  return errors::Of(RetryableFailure{std::move(failure)});
}

bool IsRetryable(const Error& failure) {
  return failure.As<RetryableFailure>() != nullptr;
}

std::string Integration::String() const {
  return text::Format("%s[%d]", Name, Index);
}

void Integration::Report(Attempt attempt) {
  const std::lock_guard lock(mutex);
  last = std::move(attempt);
}

Attempt Integration::GetReport() const {
  const std::lock_guard lock(mutex);
  // Returns a copy, for a reference would be read without the lock.
  return last;
}

}  // namespace lumeris::alertmanager::notify
