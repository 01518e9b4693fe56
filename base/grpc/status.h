#pragma once

#include <optional>
#include <string>

#include "base/errors/result.h"

/// gRPC over HTTP/2 on TCP and Unix sockets: calls of one request, answered by one message or by a stream of them.
/// There is no compression and no transport security.
namespace lumeris::grpc {

enum class Code : int {
  OK,
  Canceled,
  Unknown,
  InvalidArgument,
  DeadlineExceeded,
  NotFound,
  AlreadyExists,
  PermissionDenied,
  ResourceExhausted,
  FailedPrecondition,
  Aborted,
  OutOfRange,
  Unimplemented,
  Internal,
  Unavailable,
  DataLoss,
  Unauthenticated,
};

/// The payload of the error of every call that fails.
struct StatusError {
  grpc::Code Code = grpc::Code::Unknown;
  std::string Message;
  /// The cause of a failure that arose on this side, such as the end of the caller's context.
  std::optional<Error> Reason;

  /// Reads like "gRPC status 14 (UNAVAILABLE): try later".
  std::string Text() const;
  std::optional<Error> Cause() const { return Reason; }
};

/// What a method returns to choose its status.
Error Status(Code code, std::string message);
/// With the text of `reason`, which stays its cause.
Error Status(Code code, const Error& reason);

/// The code of a status among the causes. Else `Canceled` or `DeadlineExceeded` for the errors of a context, and
/// `Unknown` for all others.
Code CodeOf(const Error& error);

}  // namespace lumeris::grpc
