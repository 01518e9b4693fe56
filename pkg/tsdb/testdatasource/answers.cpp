#include "pkg/tsdb/testdatasource/answers.h"

#include <algorithm>
#include <array>

#include "base/text/strings.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::testdatasource {
namespace {

constexpr auto ServerNames = std::to_array<std::string_view>(
    {"Backend-ops-01",  "Backend-ops-02",  "Backend-ops-03", "Backend-ops-04", "Frontend-web-01", "Frontend-web-02",
     "Frontend-web-03", "Frontend-web-04", "MySQL-01",       "MySQL-02",       "MySQL-03",        "MySQL-04",
     "Postgres-01",     "Postgres-02",     "Postgres-03",    "Postgres-04",    "DB-01",           "DB-02",
     "SAN-01",          "SAN-02",          "SAN-03",         "SAN-04",         "Kaftka-01",       "Kaftka-02",
     "Kaftka-03",       "Zookeeper-01",    "Zookeeper-02",   "Zookeeper-03",   "Zookeeper-04"});

constexpr auto HouseLocations =
    std::to_array<std::string_view>({"Cellar", "Living room", "Porch", "Bedroom", "Guest room", "Kitchen", "Playroom",
                                     "Bathroom", "Outside", "Roof", "Terrace"});

/// What a frame or a field takes by itself.
constexpr size_t PartBytes = 384;

/// Clamped to a range in which sums and differences can't overflow.
int64_t Milliseconds(const Time& time) {
  constexpr int64_t Farthest = int64_t{1} << 61;
  return std::clamp(data::EpochMilliseconds(time), -Farthest, Farthest);
}

}  // namespace

Result<> Budget::TakeRow(int64_t cells, size_t textBytes) {
  constexpr int64_t CellBytes = 32;  // A reference, and the value to which it leads.
  return Take(cells * CellBytes + static_cast<int64_t>(textBytes));
}

Result<> Budget::TakeField(const data::Field& field) {
  constexpr size_t LabelBytes = 96;
  size_t bytes = PartBytes + field.Name.size();
  for (const auto& [name, value] : field.LabelsOrEmpty()) {
    bytes += LabelBytes + name.size() + value.size();
  }
  return Take(static_cast<int64_t>(bytes));
}

Result<> Budget::TakeFrame(const data::Frame& frame) {
  TRY(ctx.Check());
  for (const data::FieldPtr& field : frame.Fields) {
    TRY(TakeField(*field));
  }
  return Take(static_cast<int64_t>(PartBytes + frame.Name.size()));
}

Result<backend::QueryDataResponse> AnswerEach(const Context& ctx, const backend::QueryDataRequest& request,
                                              const FrameMaker& make) {
  backend::QueryDataResponse response;
  Budget budget(ctx);
  for (const backend::DataQuery& query : request.Queries) {
    Result<data::Frames> made = make(query, budget);
    TRY(ctx.Check());  // Some scenarios take any failure for no data.
    if (made.Is(ErrTooMuchData)) {
      response.Responses[query.RefID].Error = ErrTooMuchData;
      continue;
    }
    data::Frames frames = TRY(std::move(made));
    if (!frames.empty()) {
      std::optional<data::Frames>& all = response.Responses[query.RefID].Frames;
      all = all.value_or(data::Frames());
      all->insert(all->end(), frames.begin(), frames.end());
    }
  }
  return response;
}

Steps::Steps(const backend::DataQuery& query)
    : From(Milliseconds(query.TimeRange.From)),
      To(Milliseconds(query.TimeRange.To)),
      Step(std::max<int64_t>(query.Interval / 1ms, 0)) {}

int64_t Steps::Count(int64_t most) const {
  if (From >= To) {
    return 0;
  }
  return Step > 0 ? std::min(most, (To - From - 1) / Step + 1) : most;
}

int64_t TwiceMaxDataPoints(const backend::DataQuery& query) {
  return 2 * std::clamp(query.MaxDataPoints, int64_t{0}, int64_t{1} << 60);
}

std::string FrameNameForQuery(const simplejson::Json& model, int64_t index, const backend::DataQuery& query) {
  const std::string alias = model.Get("alias").MustString();
  if (alias.empty()) {
    return query.RefID + "-series" + (index > 0 ? std::to_string(index) : "");
  }
  const auto place = static_cast<size_t>(index);
  if (alias == "__server_names" && place < ServerNames.size()) {
    return std::string(ServerNames[place]);
  }
  if (alias == "__house_locations" && place < HouseLocations.size()) {
    return std::string(HouseLocations[place]);
  }
  return alias;
}

data::Labels ParseLabels(const simplejson::Json& model) {
  return ParseLabelsString(model.Get("labels").MustString());
}

data::Labels ParseLabelsString(std::string_view text) {
  data::Labels labels;
  const std::string_view content = text::Trim(text, "{}");
  if (content.size() < 2) {
    return labels;
  }
  for (const std::string_view part : text::SplitViews(content, ",")) {
    if (const auto [name, value, found] = text::Cut(part, "="); found) {
      labels.insert_or_assign(std::string(text::TrimSpace(name)),
                              std::string(text::Trim(text::TrimSpace(value), "\"")));
    }
  }
  return labels;
}

}  // namespace lumeris::testdatasource
