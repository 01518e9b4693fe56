#pragma once

#include "base/context/context.h"
#include "pkg/services/ngalert/models/image.h"

namespace lumeris::ngalert::models {
struct AlertRule;
}

namespace lumeris::image {

inline constexpr errors::Named ErrRuleWithoutDashboard{"no dashboard"};
inline constexpr errors::Named ErrRuleWithoutPanel{"no panel"};

/// Makes pictures of the panels to which rules are linked. Safe to use from any thread.
class ImageService {
 public:
  virtual ~ImageService() = default;

  /// The image is stored already, perhaps a minute old. Takes ten seconds at most. Fails with one of the errors above
  /// for a rule without dashboard or panel, and with `screenshot::ErrScreenshotsUnavailable` where no images are taken.
  virtual Result<ngalert::models::Image> NewImage(const Context& ctx, const ngalert::models::AlertRule& rule) = 0;
};

}  // namespace lumeris::image
