#pragma once

#include <functional>
#include <memory>

#include "base/context/context.h"
#include "base/time/time.h"
#include "pkg/services/searchV2/extract/dashboard.h"

namespace lumeris::tasks {
class Clock;
}
namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::searchV2 {

/// A folder or dashboard as the index takes it.
struct DashboardRecord {
  int64_t ID = 0;
  std::string UID;  ///< Empty for the General folder.
  bool IsFolder = false;
  int64_t FolderID = 0;   ///< Of the folder's row; 0 for the root.
  std::string FolderUID;  ///< Where a dashboard is: "general" for the root, empty when its folder is gone.
  std::string Slug;
  Time Created;
  Time Updated;
  extract::DashboardInfo Info;
};

/// Safe to use from any thread.
class DashboardLoader {
 public:
  virtual ~DashboardLoader() = default;

  using Visitor = std::function<void(const DashboardRecord&)>;

  /// Without a uid, visits the General folder, which has no row, and then everything that the organisation has. With
  /// one, visits what has that uid, or nothing. After a failure what was visited is to be thrown away.
  virtual Result<> LoadDashboards(const Context& ctx, int64_t orgID, std::string_view uid, const Visitor& visit) = 0;
};

/// From the table "dashboard", which is read in batches of that many rows.
std::unique_ptr<DashboardLoader> NewSQLDashboardLoader(db::DB& db, tracing::Tracer& tracer, const tasks::Clock& clock,
                                                       int64_t batchSize);

}  // namespace lumeris::searchV2
