#pragma once

#include "base/context/context.h"
#include "pkg/api/response/response.h"

namespace lumeris::plugins {
class Store;
}

/// The answers to failures that several areas of the API meet.
namespace lumeris::apierrors {

/// For a dashboard that could not be saved. The plug-in store tells the name of the plug-in that owns it.
response::Response ToDashboardErrorResponse(const Context& ctx, const plugins::Store& plugins, const Error& error);

response::NormalResponse ToFolderErrorResponse(const Error& error);

}  // namespace lumeris::apierrors
