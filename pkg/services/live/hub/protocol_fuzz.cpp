/*
 * Feeds arbitrary bytes through ParseRequest and MessageFrame, then decodes the frame as a client
 * would. It fails when the frame isn't exactly one message event, or when the data of a readable
 * request has changed.
 */
#include "base/json/json.h"
#include "base/websocket/frame.h"
#include "pkg/services/live/hub/protocol.h"

// Whatever clients send and whatever is published, what others get is JSON in UTF-8, and data stays what it was.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  const Result<hub::Request> request = hub::ParseRequest(input);
  // Input that is no request serves as the published data itself, so broken JSON and broken UTF-8
  // get tried too.
  const std::string frame =
      request ? hub::MessageFrame(request->Channel, request->Data.Text) : hub::MessageFrame("1/a", input);
  websocket::Decoder decoder(websocket::Side::Server, SIZE_MAX);
  std::string_view rest = frame;
  websocket::Decoder::Step step;
  while (!step.Message) {
    step = MUST(decoder.Decode(rest));
    rest.remove_prefix(step.Consumed);
  }
  const json::Value event = MUST(json::Parse(step.Message->Data));
  if (!rest.empty() || event.Get("event").String() != "message") {
    errors::Fail("not a message: %s", step.Message->Data);
  }
  // Compares parsed values, not text.
  if (request && !request->Data.Text.empty() && event.Get("data") != MUST(json::Parse(request->Data.Text))) {
    errors::Fail("other data: %s", step.Message->Data);
  }
  return 0;
}
