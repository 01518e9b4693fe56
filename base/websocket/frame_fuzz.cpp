#include <cstdint>
#include <cstdlib>
#include <vector>

#include "base/websocket/frame.h"

namespace lumeris::websocket {
namespace {

constexpr size_t Limit = 1000;

struct Outcome {
  std::vector<std::pair<Opcode, std::string>> Messages;
  bool Failed = false;

  bool operator==(const Outcome&) const = default;
};

/// What the input says when it arrives `step` bytes at a time.
Outcome DecodeInSteps(Side sender, std::string_view input, size_t step) {
  Decoder decoder(sender, Limit);
  Outcome outcome;
  for (size_t offered = 0; offered < input.size();) {
    offered = std::min(offered + step, input.size());
    while (true) {
      Result<Decoder::Step> next = decoder.Decode(input.substr(0, offered));
      if (!next) {
        outcome.Failed = true;
        return outcome;
      }
      if (next->Consumed == 0) {
        break;
      }
      input.remove_prefix(next->Consumed);
      offered -= next->Consumed;
      if (next->Message) {
        outcome.Messages.emplace_back(next->Message->Opcode, std::move(next->Message->Data));
      }
    }
  }
  return outcome;
}

// What a peer says must not depend on how it was cut into packets, and must be the same when it is said again.
void Check(Side sender, std::string_view input) {
  Outcome whole = DecodeInSteps(sender, input, input.size());
  if (whole != DecodeInSteps(sender, input, 1)) {
    std::abort();
  }
  std::string again;
  for (const auto& [opcode, data] : whole.Messages) {
    if (data.size() > Limit) {
      std::abort();
    }
    AppendFrame(again, sender, opcode, data);
    ParseClose(data).Ignore();
  }
  whole.Failed = false;
  if (whole != DecodeInSteps(sender, again, again.size())) {
    std::abort();
  }
}

}  // namespace
}  // namespace lumeris::websocket

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris::websocket;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  Check(Side::Client, input);
  Check(Side::Server, input);
  return 0;
}
