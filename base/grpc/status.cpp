/*
 * Makes errors that carry a gRPC status, puts them into words and finds the code for any error.
 */
#include "base/grpc/status.h"

#include <array>

#include "base/context/context.h"

namespace lumeris::grpc {
namespace {

// Indexed by the value of `Code`, so the order must be that of the enum.
constexpr auto CodeNames = std::to_array<std::string_view>(
    {"OK", "CANCELLED", "UNKNOWN", "INVALID_ARGUMENT", "DEADLINE_EXCEEDED", "NOT_FOUND", "ALREADY_EXISTS",
     "PERMISSION_DENIED", "RESOURCE_EXHAUSTED", "FAILED_PRECONDITION", "ABORTED", "OUT_OF_RANGE", "UNIMPLEMENTED",
     "INTERNAL", "UNAVAILABLE", "DATA_LOSS", "UNAUTHENTICATED"});

}  // namespace

std::string StatusError::Text() const {
  const auto index = static_cast<size_t>(Code);
  // A peer may send codes beyond the table: 17 reads "gRPC status 17 (UNKNOWN)".
  return text::Format("gRPC status %d (%s): %s", index, index < CodeNames.size() ? CodeNames[index] : "UNKNOWN",
                      Message);
}

Error Status(Code code, std::string message) {
  return errors::Of(StatusError{code, std::move(message)});
}

Error Status(Code code, const Error& reason) {
  return errors::Of(StatusError{code, std::string(reason.Text()), reason});
}

Code CodeOf(const Error& error) {
  // Asked first, so that a code chosen on purpose wins over a context's error among its causes.
  if (const auto* status = error.As<StatusError>()) {
    return status->Code;
  }
  if (error.Is(ErrCanceled)) {
    return Code::Canceled;
  }
  return error.Is(ErrDeadlineExceeded) ? Code::DeadlineExceeded : Code::Unknown;
}

}  // namespace lumeris::grpc
