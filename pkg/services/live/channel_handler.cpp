/*
 * Makes errors from the statuses by which a subscription or a publication is refused, keeping the
 * number in the payload so that callers can tell a refusal from a failure.
 */
#include "pkg/services/live/channel_handler.h"

#include "base/text/format.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::live {

std::string Refusal::Text() const {
  return text::Format("refused with status %d", Status);
}

Error Refuse(backend::SubscribeStreamStatus status) {
  return errors::Of(Refusal{static_cast<int32_t>(status)});
}

Error Refuse(backend::PublishStreamStatus status) {
  return errors::Of(Refusal{static_cast<int32_t>(status)});
}

}  // namespace lumeris::live
