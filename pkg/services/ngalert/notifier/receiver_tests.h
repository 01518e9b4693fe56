#pragma once

#include <optional>
#include <string>
#include <vector>

#include "alertmanager/types/alert.h"

namespace lumeris::ngalert::notifier {

/// The payload of the failure of a contact point that can't be built.
struct InvalidReceiverError {
  Error Err;

  std::string Text() const { return std::string("the receiver is invalid: ").append(Err.Text()); }
  Error Cause() const { return Err; }
};

/// The payload of the failure of a contact point that didn't answer in time.
struct ReceiverTimeoutError {
  Error Err;

  std::string Text() const { return std::string("the receiver timed out: ").append(Err.Text()); }
  Error Cause() const { return Err; }
};

struct TestReceiverConfigResult {
  std::string Name;
  std::string UID;
  std::optional<lumeris::Error> Error;  ///< Absent when the message was sent.
};

struct TestReceiverResult {
  std::string Name;
  std::vector<TestReceiverConfigResult> Configs;
};

struct TestReceiversResult {
  alertmanager::types::Alert Alert;  ///< The one that was sent.
  std::vector<TestReceiverResult> Receivers;
  Time NotifiedAt;
};

}  // namespace lumeris::ngalert::notifier
