#include "pkg/tsdb/testdatasource/logs.h"

#include <array>

#include "base/crypto/random.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::testdatasource {
namespace {

using simplejson::Json;

constexpr auto Levels =
    std::to_array<std::string_view>({"emerg", "alert", "crit", "critical", "warn", "warning", "err", "eror", "error",
                                     "info", "notice", "dbug", "debug", "trace", ""});
constexpr auto ContainerIDs =
    std::to_array<std::string_view>({"f36a9eaa6d34310686f2b851655212023a216de955cbcc764210cefa71179b1a",
                                     "5a354a630364f3742c602f315132e16def594fe68b1e4a195b2fce628e24c97a"});
constexpr auto Hostnames = std::to_array<std::string_view>({"srv-001", "srv-002"});

constexpr std::string_view Request =
    R"(msg="Request Completed" logger=context userId=1 orgId=1 uname=admin method=GET )"
    R"(path=/api/datasources/proxy/152/api/prom/label status=502 remote_addr=[::1] time_ms=1 size=0 )"
    R"(referer="http://localhost:3000/explore?left=%5B%22now-6h%22,%22now%22,%22Prometheus%202.x%22,%7B%7D,)"
    R"(%7B%22ui%22:%5Btrue,true,true,%22none%22%5D%7D%5D")";

std::string OneOf(std::span<const std::string_view> texts) {
  return std::string(texts[crypto::RandomBelow(texts.size())]);
}

Result<data::FramePtr> LogLines(const Json& model, const backend::DataQuery& query, Budget& budget) {
  const int64_t lines = model.Get("lines").MustInt64(10);
  const bool levelColumn = model.Get("levelColumn").MustBool();

  data::FramePtr frame = data::NewFrame(
      query.RefID, {data::NewField<Time>("time"), data::NewField<std::string>("message"),
                    data::NewField<std::string>("container_id"), data::NewField<std::string>("hostname")});
  if (levelColumn) {
    frame->Fields.push_back(data::NewField<std::string>("level"));
  }
  frame->EnsureMeta().PreferredVisualization = data::VisType("logs");
  TRY(budget.TakeFrame(*frame));

  const Steps range(query);
  int64_t milliseconds = range.To;
  for (int64_t line = 0; line < lines && range.From < milliseconds; ++line, milliseconds -= range.Step) {
    const Time time = Time::FromUnixMilli(milliseconds);
    std::string level = OneOf(Levels);
    const std::string shownLevel = levelColumn ? "" : text::Concat("lvl=", level, " ");
    std::string message = text::Concat("t=", time.Format(layouts::RFC3339), " ", shownLevel, Request);
    std::string container = OneOf(ContainerIDs);
    TRY(budget.TakeRow(static_cast<int64_t>(frame->Fields.size()), message.size() + container.size()));
    frame->Fields[0]->Push(time);
    frame->Fields[1]->Push(std::move(message));
    frame->Fields[2]->Push(std::move(container));
    frame->Fields[3]->Push(OneOf(Hostnames));
    if (levelColumn) {
      frame->Fields[4]->Push(std::move(level));
    }
  }
  return frame;
}

}  // namespace

Result<backend::QueryDataResponse> HandleLogsScenario(const Context& ctx, const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) -> Result<data::Frames> {
    const Json model = TRY_OR(simplejson::NewJson(query.JSON), data::Frames());
    const data::FramePtr frame = TRY(LogLines(model, query, budget));
    return data::Frames{frame};
  });
}

}  // namespace lumeris::testdatasource
