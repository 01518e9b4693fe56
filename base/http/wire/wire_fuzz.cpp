#include <cstdint>
#include <cstdlib>

#include "base/http/wire/framing.h"
#include "base/http/wire/head.h"

namespace lumeris::http::wire {
namespace {

/// The body's data and the input behind it, when the input arrives `step` bytes at a time.
std::optional<std::string> DecodeInSteps(Framing framing, std::string_view input, size_t step) {
  BodyDecoder decoder(framing);
  std::string data;
  for (size_t offered = 0; !decoder.IsDone();) {
    const auto piece = decoder.Decode(input.substr(0, offered), step);
    if (!piece || (piece->Consumed == 0 && offered >= input.size())) {
      return std::nullopt;
    }
    data += piece->Data;
    input.remove_prefix(piece->Consumed);
    offered = offered - piece->Consumed + step;
  }
  return data + "|" + std::string(input);
}

// Where a message ends must not depend on how it was cut into packets.
void CheckBody(const Result<Framing>& framing, std::string_view input) {
  if (framing && DecodeInSteps(*framing, input, 1) != DecodeInSteps(*framing, input, input.size() + 1)) {
    std::abort();
  }
}

// What was read must read the same after it was written again, as a proxy does.
void CheckRewritten(const RequestLine& line, const Header& header) {
  std::string head;
  MUST(AppendRequestLine(head, line.Method, line.Target));
  for (const Header::Field& field : header) {
    AppendField(head, field.Name, field.Value);
  }
  head += LineEnd;
  Header again;
  if (MUST(HeadScanner().Scan(head, SIZE_MAX)) != head.size() || !ParseRequestHead(head, again) || again != header) {
    std::abort();
  }
}

void CheckMessage(std::string_view input) {
  CheckBody(Framing{Framing::Kind::Chunked}, input);
  const size_t size = HeadScanner().Scan(input, SIZE_MAX).Or(0);
  Header requestHeader;
  if (const auto line = ParseRequestHead(input.substr(0, size), requestHeader)) {
    CheckRewritten(*line, requestHeader);
    CheckBody(RequestFraming(*line, requestHeader), input.substr(size));
  }
  Header responseHeader;
  if (const auto line = ParseResponseHead(input.substr(0, size), responseHeader)) {
    CheckBody(ResponseFraming("GET", *line, responseHeader), input.substr(size));
  }
}

}  // namespace
}  // namespace lumeris::http::wire

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::http::wire::CheckMessage({reinterpret_cast<const char*>(data), size});
  return 0;
}
