#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/ngalert/models/image.h"

namespace lumeris::ngalert::store {

/// The screenshots of alerts, until they expire after a day.
class ImageStore {
 public:
  virtual ~ImageStore() = default;

  /// `models::ErrImageMissing` when there is none, or no longer.
  virtual Result<models::Image> GetImage(const Context& ctx, std::string_view token) = 0;
};

struct FoundImages {
  std::vector<models::Image> Images;
  std::vector<std::string> MissingTokens;
  bool Complete = false;  ///< Whether there is an image for each token. There isn't when one was given twice.
};

class ImageAdminStore : public ImageStore {
 public:
  virtual Result<FoundImages> GetImages(const Context& ctx, const std::vector<std::string>& tokens) = 0;

  /// Returns what is stored. A new image, whose id is 0, gets its token and its times. `models::ErrImageMissing` for an
  /// id that no image has.
  virtual Result<models::Image> SaveImage(const Context& ctx, models::Image image) = 0;

  /// Returns how many there were.
  virtual Result<int64_t> DeleteExpiredImages(const Context& ctx) = 0;
};

}  // namespace lumeris::ngalert::store
