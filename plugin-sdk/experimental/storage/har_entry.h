#pragma once

#include <string_view>

#include "base/json/value.h"
#include "plugin-sdk/experimental/storage/storage.h"

// Exchanges as entries of an HTTP Archive (HAR 1.2), and back.

namespace lumeris::experimental::storage {

/// The whole entry but its "comment", into which the storage puts an identifier.
Result<json::Value> ToHAREntry(http::Request& request, http::Response& response, std::string_view started);

/// Fails when the entry's method or URL is invalid.
Result<Entry> FromHAREntry(const json::Value& stored);

}  // namespace lumeris::experimental::storage
