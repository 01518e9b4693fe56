#pragma once

#include "pkg/api/response/response.h"
#include "pkg/registry/registry.h"
#include "pkg/services/thumbs/setup.h"

/// Small images of whole dashboards, one for each theme, and the crawler that renders them.
namespace lumeris::thumbs {

/// Safe to use from any thread.
class Service : public registry::BackgroundService, public registry::ProvidesUsageStats {
 public:
  virtual DashboardPreviewsSetupConfig GetDashboardPreviewsSetupSettings(const Context& ctx) = 0;

  // Handlers of the API. The first three are for the preview that the path names by ":uid", ":kind" and ":theme".

  virtual response::Response GetImage(models::ReqContext& c) = 0;
  virtual response::Response SetImage(models::ReqContext& c) = 0;
  virtual response::Response UpdateThumbnailState(models::ReqContext& c) = 0;
  virtual response::Response StartCrawler(models::ReqContext& c) = 0;
  virtual response::Response StopCrawler(models::ReqContext& c) = 0;
  virtual response::Response CrawlerStatus(models::ReqContext& c) = 0;
};

}  // namespace lumeris::thumbs
