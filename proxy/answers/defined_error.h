#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>

#include "base/errors/result.h"

namespace lumeris::answers {

/// The failures that browsers and the log are told of in the proxy's own words.
enum class ErrorID : int64_t {
  FailedToReadCertDir = 1,
  FailedToReadCertFile,
  InvalidOperationError,
  SessionNotExistError,
  AccessTokenFetchError,
  AccessTokenVerifyError,
  UnknownAPITypeError,
  InvalidAPIIdError,
  AccessTokenNotSetError,
  InvalidAccessTokenError,
  APIInstanceNotFoundError,
  ArdentixInventoryAccessError,
  TLSConfigurationError,
};

/// The payload of a failure that has an `ErrorID`.
struct DefinedError {
  ErrorID ID;
  std::string Message;

  const std::string& Text() const { return Message; }
};

/// The texts fill in the message of that id.
Error Get(ErrorID id, std::initializer_list<text::Arg> texts = {});

}  // namespace lumeris::answers
