#pragma once

#include <string>

#include "base/text/strings.h"

namespace lumeris::buffered {

/// The payload of a failure that the server, or the way to it, has answered a query with.
struct APIError {
  std::string Type;
  std::string Message;
  std::string Detail;

  std::string Text() const { return text::Concat(Type, ": ", Message); }
};

}  // namespace lumeris::buffered
