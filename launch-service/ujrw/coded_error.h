#pragma once

#include <string>

#include "base/errors/error.h"

namespace lumeris::ujrw {

/// The payload of every failure to find out where a launch leads.
struct CodedError {
  int Code = 0;  ///< The HTTP status that fits it: 400, 404, 409 or 500.
  std::string Message;

  const std::string& Text() const { return Message; }
};

inline Error Failure(int code, std::string message) {
  return errors::Of(CodedError{code, std::move(message)});
}

inline int CodeOf(const Error& error) {
  const CodedError* const coded = error.As<CodedError>();
  return coded != nullptr ? coded->Code : 500;
}

}  // namespace lumeris::ujrw
