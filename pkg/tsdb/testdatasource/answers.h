#pragma once

// What the scenarios share: their model of a query, the names and labels of series, and the way to an answer.

#include <functional>
#include <string>
#include <string_view>

#include "pkg/components/simplejson/simplejson.h"
#include "pkg/tsdb/allowance.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::testdatasource {

using tsdb::ErrTooMuchData;

/// The memory that the frames of one request may still take, since a query of a few bytes can ask for any number of
/// series and points. Whoever makes something takes its share first, also for a point that is then left out. That may
/// wait until other requests are answered (`tsdb::Allowance`). Nothing more is given once the context has ended.
class Budget {
 public:
  explicit Budget(const Context& ctx) : ctx(ctx), allowance(tsdb::AllowanceOf(ctx)) {}

  /// The cells of a row, and the bytes of its texts.
  Result<> TakeRow(int64_t cells, size_t textBytes = 0);
  /// A new field, without its cells.
  Result<> TakeField(const data::Field& field);
  /// A new frame with its fields.
  Result<> TakeFrame(const data::Frame& frame);

 private:
  Result<> Take(int64_t bytes) { return allowance->Take(ctx, bytes); }

  const Context ctx;
  const std::shared_ptr<tsdb::Allowance> allowance;
};

/// Makes the frames of one query. An error fails the whole request, except for `ErrTooMuchData`.
using FrameMaker = std::function<Result<data::Frames>(const backend::DataQuery& query, Budget& budget)>;

/// Asks for the frames of each query in turn. Queries with the same reference id share an entry, and one without
/// frames has none.
Result<backend::QueryDataResponse> AnswerEach(const Context& ctx, const backend::QueryDataRequest& request,
                                              const FrameMaker& make);

/// The time range of a query in milliseconds, and its interval, which is never negative.
struct Steps {
  explicit Steps(const backend::DataQuery& query);

  /// How many points lie in the range, its end not included, but at most so many.
  int64_t Count(int64_t most) const;

  int64_t From;
  int64_t To;
  int64_t Step;
};

/// How many points those scenarios make that give twice as many as asked for.
int64_t TwiceMaxDataPoints(const backend::DataQuery& query);

/// The "alias" of the query, or a name made of its reference id. Two special aliases give each series another name.
std::string FrameNameForQuery(const simplejson::Json& model, int64_t index, const backend::DataQuery& query);

/// The "labels" of the query.
data::Labels ParseLabels(const simplejson::Json& model);
/// Reads `{a="1", b=2}`, with or without braces and quotes. A part without "=" counts for nothing.
data::Labels ParseLabelsString(std::string_view text);

}  // namespace lumeris::testdatasource
