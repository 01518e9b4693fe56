/*
 * Sends queries to Prometheus over HTTP and decodes the JSON replies member by member. Query and
 * QueryExemplars each pass Ask a callback that fills a local variable; Ask gets the response from
 * Send, walks the outer object and runs the callback when it meets "data". The Read functions
 * return no errors: a failure stays in the reader, and Ask looks for it once the walk is over.
 * Whatever was filled in by then is dropped with the failed call.
 */
#include "pkg/tsdb/prometheus/buffered/api_client.h"

#include <cmath>

#include "base/text/numbers.h"
#include "pkg/tsdb/prometheus/buffered/api_error.h"
#include "pkg/util/converter/tokens.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::buffered {
namespace {

using converter::ExpectArrayEnd;
using converter::ExpectItem;
using converter::ForEachItem;
using converter::ForEachMember;
using converter::ReadText;
using prometheus::client::Call;

/// Seconds since 1970, of which the server counts milliseconds.
Time ReadTime(json::Reader& reader) {
  // Rounds first, since 1.001 * 1000 comes out just below 1001 and would be truncated to 1000.
  return Time::FromUnixMilli(data::TruncateClamped<int64_t>(std::round(reader.ReadDouble() * 1000))).UTC();
}

/// Values are texts, for JSON has no NaN.
double ReadNumber(json::Reader& reader) {
  const Result<double> number = text::ParseFloat(reader.ReadString());
  if (!number) {
    // The 0 returned after this never reaches a caller, as the failed reader makes Ask return an
    // error.
    reader.Fail(number.Err().Text());
  }
  return number.Or(0);
}

// Reads a pair such as [15,"3"]. Both columns grow even if the pair is cut short, which keeps them
// equally long.
void ReadPoint(json::Reader& reader, Series& series) {
  reader.BeginArray();
  ExpectItem(reader);
  series.Times.push_back(ReadTime(reader));
  ExpectItem(reader);
  series.Values.push_back(ReadNumber(reader));
  ExpectArrayEnd(reader);
}

/// Makes room for as many points as the series before it has, since those of an answer mostly have equally many.
Series ReadSeries(json::Reader& reader, const std::vector<Series>& before) {
  Series series;
  if (!before.empty()) {
    series.Times.reserve(before.back().Times.size());
    series.Values.reserve(before.back().Times.size());
  }
  ForEachMember(reader, [&](std::string_view key) {
    if (key == "metric") {
      converter::ReadLabels(reader, series.Labels);
    } else if (key == "values") {
      ForEachItem(reader, [&] { ReadPoint(reader, series); });
    } else if (key == "value") {
      ReadPoint(reader, series);
    } else {
      reader.Skip();
    }
  });
  return series;
}

void ReadResult(json::Reader& reader, Answer& answer) {
  if (answer.ResultType == "matrix" || answer.ResultType == "vector") {
    // The new series is complete before it is appended, so `before` still ends with the previous
    // one while it is read.
    ForEachItem(reader, [&] { answer.Result.push_back(ReadSeries(reader, answer.Result)); });
  } else if (answer.ResultType == "scalar") {
    ReadPoint(reader, answer.Result.emplace_back());
  } else if (answer.ResultType == "string") {
    reader.BeginArray();
    ExpectItem(reader);
    // The time of a string result isn't kept.
    reader.Skip();
    ExpectItem(reader);
    answer.Text = ReadText(reader);
    ExpectArrayEnd(reader);
  } else {
    reader.Fail(text::Format("unknown result type %q", answer.ResultType));
  }
}

// The type decides how the result is read, yet JSON members may come in either order. A result
// that comes first is kept as raw text and decoded after the walk. If no type ever comes,
// ReadResult fails it as unknown.
void ReadData(json::Reader& reader, Answer& answer) {
  std::string early;  // A result whose type is still to come.
  ForEachMember(reader, [&](std::string_view key) {
    if (key == "resultType" && answer.Result.empty()) {  // What has been read keeps its type.
      answer.ResultType = ReadText(reader);
    } else if (key != "result") {
      reader.Skip();
    } else if (answer.ResultType.empty()) {
      early = reader.ReadRaw();
    } else {
      ReadResult(reader, answer);
    }
  });
  if (!early.empty()) {
    json::Reader again(early, json::Numbers::Double);
    ReadResult(again, answer);
    // Ask sees only the outer reader, so a failure in the kept text has to be carried over.
    if (again.Failed()) {
      reader.Fail(again.Status().Err());
    }
  }
}

Exemplar ReadExemplar(json::Reader& reader) {
  Exemplar exemplar;
  ForEachMember(reader, [&](std::string_view key) {
    if (key == "labels") {
      converter::ReadLabels(reader, exemplar.Labels);
    } else if (key == "value") {
      exemplar.Value = ReadNumber(reader);
    } else if (key == "timestamp") {
      exemplar.Timestamp = ReadTime(reader);
    } else {
      reader.Skip();
    }
  });
  return exemplar;
}

ExemplarSeries ReadExemplarSeries(json::Reader& reader) {
  ExemplarSeries series;
  ForEachMember(reader, [&](std::string_view key) {
    if (key == "seriesLabels") {
      converter::ReadLabels(reader, series.Labels);
    } else if (key == "exemplars") {
      ForEachItem(reader, [&] { series.Exemplars.push_back(ReadExemplar(reader)); });
    } else {
      reader.Skip();
    }
  });
  return series;
}

}  // namespace

Result<Answer> APIClient::Query(const Context& ctx, const Call& call) const {
  Answer answer;
  answer.Warnings = TRY(Ask(ctx, call, [&](json::Reader& reader) { ReadData(reader, answer); }));
  return answer;
}

Result<std::vector<ExemplarSeries>> APIClient::QueryExemplars(const Context& ctx, const Call& call) const {
  std::vector<ExemplarSeries> series;
  // Warnings that come with exemplars are dropped.
  TRY(Ask(ctx, call,
          [&](json::Reader& reader) { ForEachItem(reader, [&] { series.push_back(ReadExemplarSeries(reader)); }); }));
  return series;
}

Result<http::Response> APIClient::Send(const Context& ctx, const Call& call) const {
  {
    http::Response response =
        TRY(doer.Do(TRY(prometheus::client::NewRequest(ctx, "POST", url, call.Path, call.Parameters.Encode(), {}))));
    // Only 405 and 501 lead to a second try, with the parameters in the URL instead of the body.
    // Other statuses go back to Ask, and a failed connection ends the call.
    if (response.StatusCode != http::StatusMethodNotAllowed && response.StatusCode != http::StatusNotImplemented) {
      return response;
    }
  }  // A refusal lets go of its connection: there may be no other for the second try.
  return doer.Do(TRY(prometheus::client::NewRequest(ctx, "GET", url, call, {})));
}

Result<std::vector<std::string>> APIClient::Ask(const Context& ctx, const Call& call,
                                                const std::function<void(json::Reader&)>& readData) const {
  const http::Response response = TRY(Send(ctx, call));
  const bool isResult = response.StatusCode / 100 == 2;
  // Results can be large, and are read from the connection. Of anything else the text may be needed.
  const std::string body = isResult ? "" : TRY(io::ReadAll(*response.Body));
  json::Reader reader =
      isResult ? json::Reader(*response.Body, json::Numbers::Double) : json::Reader(body, json::Numbers::Double);
  std::string status;
  APIError error;
  std::vector<std::string> warnings;
  ForEachMember(reader, [&](std::string_view key) {
    if (key == "status") {
      status = ReadText(reader);
    } else if (key == "errorType") {
      error.Type = ReadText(reader);
    } else if (key == "error") {
      error.Message = ReadText(reader);
    } else if (key == "warnings") {
      ForEachItem(reader, [&] { warnings.emplace_back(ReadText(reader)); });
    } else if (key == "data" && isResult) {
      readData(reader);
    } else {
      reader.Skip();
    }
  });
  // Text after the closing brace, such as a stray "]", makes the reply unreadable.
  reader.ExpectEnd();

  // A readable refusal comes first because its type and message say more than the status code, and
  // it counts even with status 200.
  if (!reader.Failed() && status == "error") {
    return errors::Of(std::move(error));
  }
  // Tested before the reader's failure, for a proxy's HTML page is no JSON. A 404 gives
  // "client_error" with the page as detail, a 503 "server_error".
  if (!isResult) {
    const std::string_view side = response.StatusCode < 500 ? "client" : "server";
    return errors::Of(APIError{.Type = text::Concat(side, "_error"),
                               .Message = text::Format("%s error: %d", side, response.StatusCode),
                               .Detail = body});
  }
  if (reader.Failed()) {
    const Error failure = reader.Status().Err();
    // Callers recognise a cancelled call by its cause, and an `APIError` has none.
    return failure.Is(ErrCanceled)
               ? failure
               : errors::Of(APIError{.Type = "bad_response", .Message = std::string(failure.Text())});
  }
  return warnings;
}

Result<APIClient> CreateClient(http::Sender transport, std::string url) {
  // The request is built only to check the URL and isn't sent.
  TRY(http::NewRequest({}, "GET", url));
  return APIClient(std::move(transport), std::move(url));
}

}  // namespace lumeris::buffered
