/*
 * Writes query responses as JSON and reads them back, streaming through a writer or reader.
 * Writing goes on after a frame fails, so that the brackets are still closed, and reports the last
 * frame's failure at the end. Reading descends from the results to the responses and their frames.
 * Unknown keys are recorded as a failure in the reader, which is asked for its status after each
 * loop.
 */
#include "base/json/json.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/data/frame_json.h"

namespace lumeris::backend {
namespace {

// A success does not clear an earlier failure: of fail x, success, fail y, the outcome is y.
void KeepLastFailure(Result<>& outcome, const Result<>& latest) {
  if (!latest) {
    outcome = latest;
  }
}

size_t EstimateSize(const Responses& responses) {
  size_t size = 0;
  for (const auto& [refID, response] : responses) {
    // The span avoids copying the list and lets absent frames count as an empty one.
    for (const data::FramePtr& frame :
         response.Frames ? std::span(*response.Frames) : std::span<const data::FramePtr>()) {
      size += frame ? data::EstimateJSONSize(*frame) : 0;
    }
  }
  return size;
}

Result<> ReadFrames(DataResponse& response, json::Reader& reader) {
  if (reader.SkipNull()) {
    return {};
  }
  for (reader.BeginArray(); reader.NextItem();) {
    // Made before reading, so a `null` item becomes a frame without fields and not a null pointer.
    data::FramePtr frame = data::NewFrame("");
    TRY(data::ReadDataFrameJSON(*frame, reader));
    (response.Frames ? *response.Frames : response.Frames.emplace()).push_back(std::move(frame));
  }
  return reader.Status();
}

Result<DataResponse> ReadResponse(json::Reader& reader) {
  DataResponse response;
  if (reader.SkipNull()) {
    return response;
  }
  reader.BeginObject();
  while (const std::optional<std::string_view> key = reader.NextKey()) {
    if (*key == "error") {
      // An empty string still makes an error that is present, and it is written out again as
      // `"error":""`.
      response.Error = errors::New(std::string(reader.ReadString()));
    } else if (*key == "frames") {
      TRY(ReadFrames(response, reader));
    } else {
      reader.Fail(text::Format("bind l2: unexpected field: %s", *key));
    }
  }
  TRY(reader.Status());
  return response;
}

Result<Responses> ReadResults(json::Reader& reader) {
  Responses responses;
  if (reader.SkipNull()) {
    return responses;
  }
  reader.BeginObject();
  while (const std::optional<std::string_view> key = reader.NextKey()) {
    // Copied because the key is a view lent by the reader, and `ReadResponse` reads on.
    const std::string refID(*key);
    // Assigning replaces the whole response, so of equal ids the last one counts.
    responses[refID] = TRY(ReadResponse(reader));
  }
  TRY(reader.Status());
  return responses;
}

}  // namespace

DESCRIBE_OPAQUE(DataResponse);
DESCRIBE_OPAQUE(QueryDataResponse);

Result<> DataResponse::WriteJSON(json::Writer& writer) const {
  Result<> outcome;
  writer.BeginObject();
  if (Error) {
    writer.Key("error").String(Error->Text(), json::Escaping::Plain);
  }
  if (Frames) {
    writer.Key("frames").BeginArray();
    for (const data::FramePtr& frame : *Frames) {
      // A null pointer is written as `null`, which keeps the places of the other frames.
      KeepLastFailure(outcome, frame ? frame->WriteJSON(writer) : writer.Null().Status());
    }
    writer.EndArray();
  }
  // A failure of the writer itself is returned ahead of any frame's error.
  TRY(writer.EndObject().Status());
  return outcome;
}

Result<> QueryDataResponse::WriteJSON(json::Writer& writer) const {
  Result<> outcome;
  writer.Reserve(EstimateSize(Responses));
  writer.BeginObject().Key("results").BeginObject();
  for (const auto& [refID, response] : Responses) {
    KeepLastFailure(outcome, response.WriteJSON(writer.Key(refID, json::Escaping::Plain)));
  }
  TRY(writer.EndObject().EndObject().Status());
  return outcome;
}

Result<std::string> DataResponse::MarshalJSON() const {
  return json::Marshal(*this);
}

Result<std::string> QueryDataResponse::MarshalJSON() const {
  return json::Marshal(*this);
}

Result<> QueryDataResponse::ReadJSON(json::Reader& reader) {
  // `null` leaves the responses as they were, and so does an object without "results".
  if (reader.SkipNull()) {
    return {};
  }
  bool found = false;
  reader.BeginObject();
  while (const std::optional<std::string_view> key = reader.NextKey()) {
    if (*key != "results") {
      // `exchange` below marks "results" as seen while asking whether it was, so a second one
      // fails even after a `null`.
      reader.Fail(text::Format("bind l1: unexpected field: %s", *key));
    } else if (std::exchange(found, true)) {
      reader.Fail("read results: already found results");
    } else {
      // The new map is complete before it replaces the old one, so the two are not merged.
      Responses = TRY(ReadResults(reader));
    }
  }
  return reader.Status();
}

Result<> QueryDataResponse::UnmarshalJSON(std::string_view text) {
  return json::Unmarshal(text, *this);
}

}  // namespace lumeris::backend
