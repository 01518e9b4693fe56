#pragma once

#include <string>

#include "base/text/strings.h"

namespace lumeris::buffered {

/// The payload of the error when the server, or a proxy in front of it, answers a query with anything but a result.
struct APIError {
  std::string Type;
  std::string Message;
  std::string Detail;

  std::string Text() const { return text::Concat(Type, ": ", Message); }
};

}  // namespace lumeris::buffered
