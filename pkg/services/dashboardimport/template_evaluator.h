#pragma once

#include <vector>

#include "pkg/services/dashboardimport/dashboardimport.h"

namespace lumeris::dashboardimport {

/// The payload of the failure for a value that a template wants and that nobody has put in.
struct DashboardInputMissingError {
  std::string VariableName;

  std::string Text() const { return "Dashboard input variable: " + VariableName + " missing from import command"; }
};

/// A copy of a template without its "__inputs", in whose texts the inputs stand in place of "${NAME}". A placeholder
/// that the template doesn't declare stays.
Result<simplejson::Json> EvaluateTemplate(const simplejson::Json& dashboard,
                                          const std::vector<ImportDashboardInput>& inputs);

}  // namespace lumeris::dashboardimport
