#include "pkg/services/notifications/dingding.h"

#include "base/url/values.h"

namespace lumeris::notifications {

std::string DingDingLink(std::string_view pageURL) {
  return "dingtalk://dingtalkclient/page/link?" + url::Values{{"pc_slide", "false"}, {"url", pageURL}}.Encode();
}

}  // namespace lumeris::notifications
