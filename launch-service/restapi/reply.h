/*
 * Holds an operation's answer as plain data, so that endpoints can return it and leave the sending
 * to WriteResponse.
 */
#pragma once

#include <string>
#include <string_view>

#include "base/http/handler.h"

namespace lumeris::restapi {

/// What an operation answers.
struct Reply {
  int Status = http::StatusOK;
  // Empty means that WriteResponse sets no such header.
  std::string Location{};
  std::string ContentType{};
  std::string Body{};

  static Reply Redirect(std::string location) {
    return {.Status = http::StatusTemporaryRedirect, .Location = std::move(location)};
  }
  /// {"message":…}
  static Reply Failure(int status, std::string_view message);

  void WriteResponse(http::ResponseWriter& writer) const;
};

}  // namespace lumeris::restapi
