/*
 * Turns the JSON model of a query into a metric of OpenTSDB's request, and describes how the
 * request's body is written. BuildMetric reads the model leniently: a text or flag that is absent
 * or of another type counts as empty or false. Optional parts are sent only when the model calls
 * for them, and Downsample and RateOptions write the two that have rules of their own.
 */
#include "pkg/tsdb/opentsdb/query.h"

#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::opentsdb {
namespace {

/// How the server thins out the points, such as "5m-avg-nan".
std::string Downsample(const simplejson::Json& model) {
  const std::string interval = model.Get("downsampleInterval").MustString();
  const std::string fillPolicy = model.Get("downsampleFillPolicy").MustString();
  return (interval.empty() ? "1m" : interval) + "-" + model.Get("downsampleAggregator").MustString() +
         (fillPolicy == "none" ? "" : "-" + fillPolicy);
}

json::Value RateOptions(const simplejson::Json& model) {
  // CheckGet tells an absent member from one that is zero, which the number alone can't show.
  const std::optional<simplejson::Json> counterMax = model.CheckGet("counterMax");
  const std::optional<simplejson::Json> resetValue = model.CheckGet("counterResetValue");
  json::Value options = json::Value::Object({{"counter", model.Get("isCounter").MustBool()}});
  if (counterMax) {
    options.Set("counterMax", counterMax->MustFloat64());
  }
  if (resetValue) {
    options.Set("resetValue", resetValue->MustFloat64());
  }
  // A counterMax that is present, even as null, keeps this out. So does a reset value other than
  // zero.
  if (!counterMax && (!resetValue || resetValue->MustFloat64() == 0)) {
    options.Set("dropResets", true);
  }
  return options;
}

}  // namespace

DESCRIBE(OpenTsdbQuery, FIELD(Start, .json = "start"), FIELD(End, .json = "end"), FIELD(Queries, .json = "queries"));

json::Value BuildMetric(const backend::DataQuery& query) {
  const simplejson::Json model = TRY_OR(simplejson::NewJson(query.JSON), json::Value());
  json::Value metric = json::Value::Object(
      {{"metric", model.Get("metric").MustString()}, {"aggregator", model.Get("aggregator").MustString()}});
  if (!model.Get("disableDownsampling").MustBool()) {
    metric.Set("downsample", Downsample(model));
  }
  if (model.Get("shouldComputeRate").MustBool()) {
    metric.Set("rate", true);
    metric.Set("rateOptions", RateOptions(model));
  }
  // Tags and filters are passed on unchanged, and left out when empty or of another type.
  if (const json::Value& tags = model.Interface()["tags"]; tags.IsObject() && tags.Size() > 0) {
    metric.Set("tags", tags);
  }
  if (const json::Value& filters = model.Interface()["filters"]; filters.IsArray() && filters.Size() > 0) {
    metric.Set("filters", filters);
  }
  return metric;
}

}  // namespace lumeris::opentsdb
