#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::store {

struct UploadRequest;

/// Whether a text is one SVG image and nothing else.
bool IsSvg(std::string_view contents);

/// Fails with the reason when the contents are not what the request's kind and the extension of its path say.
Result<> ValidateUploadRequest(const UploadRequest& request, std::string_view pathInRoot);

}  // namespace lumeris::store
