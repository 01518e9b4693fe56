#pragma once

#include "base/http/client.h"
#include "base/logging/logger.h"
#include "pkg/models/notifications.h"

namespace lumeris::notifications {

using Webhook = models::SendWebhookSync;

/// The client with the time limits of webhooks. It has the pool of connections, so keep it.
http::Client NewWebhookClient();

/// See `WebhookSender`.
Result<> SendWebRequestSync(const Context& ctx, const http::Client& client, const logging::Logger& logger,
                            const Webhook& webhook);

}  // namespace lumeris::notifications
