#pragma once

#include "pkg/tsdb/elasticsearch/models.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::elasticsearch {

/// A frame and what its name is made of. For a table only `Frame` is set.
struct Shown {
  data::FramePtr Frame;
  std::string Kind;   ///< A metric's type, a member of the extended statistics or a percentile, as in "p95.0".
  std::string Field;  ///< Of the documents; for a pipeline metric the id of the metric that it reads.
  const MetricAgg* Metric = nullptr;
};

/// What people read for a kind; one without a label is its own name.
std::string GetMetricName(std::string_view kind);

/// The name of all fields of a frame: the query's alias, or else the labels and, unless all frames of the answer show
/// one kind, what is shown.
std::string GetFieldName(const Query& query, const Shown& shown, size_t kinds);

}  // namespace lumeris::elasticsearch
