/*
 * Declares the factory that builds the image service from the settings, and an adapter that
 * exposes only the deletion of expired images from the store.
 */
#pragma once

#include <memory>

#include "pkg/services/ngalert/image/delete_expired.h"
#include "pkg/services/ngalert/image/image.h"
#include "pkg/services/ngalert/store/images.h"

// clang-format off
namespace lumeris {
namespace prom { class Registry; }
namespace screenshot { class ScreenshotService; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::image {

// Holds references only. The service goes on using the store, the screenshot service and its
// counters in the registry after the factory returns, so these must outlive it.
struct ImageDependencies {
  const setting::Cfg& Cfg;
  ngalert::store::ImageAdminStore& Store;
  screenshot::ScreenshotService& Screenshots;
  tasks::Clock& Clock;
  prom::Registry& Metrics;
};

/// The service that [unified_alerting.screenshots] asks for.
Result<std::unique_ptr<ImageService>> NewScreenshotImageServiceFromCfg(const ImageDependencies& dependencies);

class ExpiredImages final : public DeleteExpiredService {
 public:
  explicit ExpiredImages(ngalert::store::ImageAdminStore& store) : store(store) {}

  Result<int64_t> DeleteExpired(const Context& ctx) override { return store.DeleteExpiredImages(ctx); }

 private:
  ngalert::store::ImageAdminStore& store;
};

}  // namespace lumeris::image
