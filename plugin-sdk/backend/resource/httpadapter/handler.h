#pragma once

#include <memory>

#include "base/http/handler.h"
#include "plugin-sdk/backend/resource.h"

/// Lets a back end serve its resources with an ordinary HTTP handler.
namespace lumeris::backend::httpadapter {

/// Runs `handler` on the caller's task, with the call's `Path` and the query of its `URL` as the target, and its header
/// names as they came. What the handler writes is sent at each `Flush` and at its end: first the status with the header
/// as it is then, and afterwards only further bytes. A failure to send is logged, and the handler goes on.
///
/// A call fails only for an invalid method, path or URL, and then sends nothing.
std::unique_ptr<CallResourceHandler> New(http::Handler handler);

/// The call's plug-in context, for the context of the handler's request, with which it lives; empty for any other.
const PluginContext& PluginConfigFromContext(const Context& ctx);

}  // namespace lumeris::backend::httpadapter
