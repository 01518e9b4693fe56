#pragma once

#include <optional>

#include "plugin-sdk/backend/data.h"

namespace lumeris::json {
class Reader;
}

namespace lumeris::converter {

/// Which results become one wide frame instead of one frame for each series.
struct Options {
  bool WideMatrix = false;
  bool WideVector = false;
};

/// Reads the answer of an API that speaks like Prometheus: series with their samples and histograms, log streams, label
/// sets and exemplars. Nothing when the answer holds no result at all. Figures that are kept as JSON are numbers as the
/// tokenizer holds them: give it `json::Numbers::Double`.
///
/// An error that the server reports is the response's. A cut or malformed answer is not: ask `tokenizer.Status()`
/// afterwards, and use no frame when it fails. Its columns are of equal length all the same.
std::optional<backend::DataResponse> ReadPrometheusStyleResult(json::Reader& tokenizer, Options options = {});

}  // namespace lumeris::converter
