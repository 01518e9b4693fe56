#pragma once

#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/datasources/models.h"

namespace lumeris::user {
struct SignedInUser;
}

/// Which of several data sources a user may query.
namespace lumeris::datasources::permissions {

/// Nothing filters: the caller keeps the whole list.
inline constexpr errors::Named FilterNotImplementedError{"not implemented"};

/// Safe to use from any thread.
class DatasourcePermissionsService {
 public:
  virtual ~DatasourcePermissionsService() = default;

  virtual Result<std::vector<std::string>> FilterDatasourceUidsBasedOnQueryPermissions(
      const Context& ctx, const user::SignedInUser& user, const std::vector<std::string>& uids) = 0;

  virtual Result<std::vector<DataSource>> FilterDatasourcesBasedOnQueryPermissions(
      const Context& ctx, const user::SignedInUser& user, const std::vector<DataSource>& dataSources) = 0;
};

/// This edition has no such permissions.
class OSSDatasourcePermissionsService final : public DatasourcePermissionsService {
 public:
  Result<std::vector<std::string>> FilterDatasourceUidsBasedOnQueryPermissions(
      const Context&, const user::SignedInUser&, const std::vector<std::string>&) override {
    return FilterNotImplementedError;
  }

  Result<std::vector<DataSource>> FilterDatasourcesBasedOnQueryPermissions(const Context&, const user::SignedInUser&,
                                                                           const std::vector<DataSource>&) override {
    return FilterNotImplementedError;
  }
};

}  // namespace lumeris::datasources::permissions
