#pragma once

// What the launcher's API consists of: the one table behind its router, its API document and its documentation page.

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "launch-service/restapi/api.h"

namespace lumeris::restapi {

/// The path below which the operations lie.
inline constexpr std::string_view BasePath = "/v1";

struct Parameter {
  std::string_view Name;
  bool Required = true;
  bool IsInteger = false;
};

/// A GET request.
struct Operation {
  std::string_view Path;
  http::Handler UjrwLauncherAPI::* Handler;
  std::vector<Parameter> Parameters{};
  /// What the address in a 307 is for; empty when there is no 307.
  std::string_view Redirect = "redirect url to launch ujrw";
  std::vector<int> Failures = {http::StatusBadRequest, http::StatusNotFound, http::StatusInternalServerError};
  bool NeedsToken = true;
};

std::span<const Operation> Operations();

/// The OpenAPI 2.0 document.
std::string SwaggerJSON();

/// A page for people, which runs no script.
std::string DocumentationPage();

}  // namespace lumeris::restapi
