/*
 * Names what the permission checker for comments draws on, and offers the one function that builds
 * it behind its interface.
 */
#pragma once

#include <memory>

#include "pkg/services/comments/comments.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace annotations { class Repository; }
namespace dashboards { class DashboardService; }
namespace featuremgmt { class FeatureToggles; }
namespace guardian { class Guardians; }
}  // namespace lumeris
// clang-format on

namespace lumeris::comments {

// Holds nothing but references, and the checker keeps a copy of them, so all five must outlive it.
struct PermissionSources {
  const featuremgmt::FeatureToggles& Features;
  accesscontrol::AccessControl& AccessControl;
  guardian::Guardians& Guardians;
  dashboards::DashboardService& Dashboards;
  annotations::Repository& Annotations;
};

std::unique_ptr<PermissionChecker> NewPermissionChecker(const PermissionSources& sources);

}  // namespace lumeris::comments
