#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/context/context.h"

namespace lumeris::http {
class RoundTripper;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::tasks {
class Clock;
}

/// Publishes the pictures that notifications link to.
namespace lumeris::imguploader {

/// Holds only its settings, so any number of tasks may upload at once. Nothing is tried a second time.
class ImageUploader {
 public:
  virtual ~ImageUploader() = default;

  /// Returns the URL under which the image file at `imagePath` can now be fetched; "" when there is none to hand out.
  virtual Result<std::string> Upload(const Context& ctx, std::string_view imagePath) const = 0;
};

/// The uploader that [external_image_storage] provider names, with the settings of its own section; it contacts nobody
/// yet. Without a provider, or with an unknown one, which is logged, it publishes nothing and returns "".
///
/// `clock` dates what is signed, and must outlive the uploader. `transport` replaces the uploader's way to its store.
Result<std::unique_ptr<ImageUploader>> NewImageUploader(const setting::Cfg& cfg, const tasks::Clock& clock,
                                                        std::shared_ptr<http::RoundTripper> transport = nullptr);

}  // namespace lumeris::imguploader
