/*
 * Lets only valid JSON through to subscribers, as a first document or as packets. Text from a
 * caller is validated and then passed on byte for byte, while a frame is encoded here and needs no
 * further check.
 */
#include "plugin-sdk/backend/stream.h"

#include "base/json/reader.h"
#include "plugin-sdk/data/frame_json.h"

namespace lumeris::backend {

Result<InitialData> NewInitialData(std::string json) {
  TRY_OR(json::Validate(json), ErrInvalidJSON);
  return InitialData(std::move(json));
}

Result<InitialData> NewInitialFrame(const data::Frame& frame, data::FrameInclude include) {
  return InitialData(TRY(data::FrameToJSON(frame, include)));
}

Result<> StreamSender::SendJSON(std::string json) {
  TRY_OR(json::Validate(json), ErrInvalidJSON);
  return SendBytes(std::move(json));
}

Result<> StreamSender::SendFrame(const data::Frame& frame, data::FrameInclude include) {
  return SendBytes(TRY(data::FrameToJSON(frame, include)));
}

}  // namespace lumeris::backend
