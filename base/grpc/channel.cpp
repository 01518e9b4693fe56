#include "base/grpc/channel.h"

#include <algorithm>
#include <array>

#include "base/grpc/connection.h"
#include "base/net/dial.h"
#include "base/tasks/clock.h"
#include "base/text/byte_order.h"
#include "base/text/numbers.h"
#include "base/url/escape.h"

namespace lumeris::grpc {
namespace {

/// Before each message: whether it is compressed, and its length.
constexpr size_t PrefixSize = 1 + sizeof(uint32_t);

constexpr auto CodeNames = std::to_array<std::string_view>(
    {"OK", "CANCELLED", "UNKNOWN", "INVALID_ARGUMENT", "DEADLINE_EXCEEDED", "NOT_FOUND", "ALREADY_EXISTS",
     "PERMISSION_DENIED", "RESOURCE_EXHAUSTED", "FAILED_PRECONDITION", "ABORTED", "OUT_OF_RANGE", "UNIMPLEMENTED",
     "INTERNAL", "UNAVAILABLE", "DATA_LOSS", "UNAUTHENTICATED"});

Fields RequestFields(const Context& ctx, std::string_view authority, std::string_view method) {
  Fields fields = {{":method", "POST"},
                   {":scheme", "http"},
                   {":path", std::string(method)},
                   {":authority", std::string(authority)},
                   {"content-type", "application/grpc"},
                   {"te", "trailers"}};
  if (ctx.Deadline() != Never) {
    constexpr int64_t MostOfEightDigits = 99'999'999;
    const int64_t milliseconds = (ctx.Deadline() - tasks::Clock::System().Monotonic()) / 1ms + 1;
    fields.emplace_back("grpc-timeout", text::Format("%dm", std::clamp<int64_t>(milliseconds, 1, MostOfEightDigits)));
  }
  return fields;
}

std::string Frame(std::string_view message) {
  std::string framed(1, '\0');
  text::AppendBigEndian(framed, static_cast<uint32_t>(message.size()));
  framed += message;
  return framed;
}

Result<std::string> MessageOf(const Reply& reply) {
  const Result<uint64_t> code = text::ParseUint(reply.Status, 10, 16);
  if (!code) {
    return errors::Format("grpc: the answer has no gRPC status (HTTP status %s)", reply.HTTPStatus);
  }
  if (*code != 0) {
    return errors::Of(StatusError{static_cast<int>(*code), url::PathUnescape(reply.Message).Or(reply.Message)});
  }
  const std::string_view body = reply.Body;
  if (body.size() < PrefixSize || body[0] != '\0' ||
      text::ReadBigEndian<uint32_t>(body.substr(1)) != body.size() - PrefixSize) {
    return errors::New("grpc: the answer is not one uncompressed message");
  }
  return std::string(body.substr(PrefixSize));
}

}  // namespace

std::string StatusError::Text() const {
  const auto index = static_cast<size_t>(Code);
  return text::Format("gRPC status %d (%s): %s", Code, index < CodeNames.size() ? CodeNames[index] : "UNKNOWN",
                      Message);
}

Channel::Channel(std::string address) : address(std::move(address)) {}

Channel::~Channel() = default;

Result<std::string> Channel::Call(const Context& ctx, std::string_view method, std::string_view request) {
  // The connection is put back only after an exchange that left it in a known state.
  std::unique_ptr<Connection> used = std::move(connection);
  if (!used || !used->IsUsable(ctx)) {
    used = std::make_unique<Connection>(TRY(net::Dial(ctx, net::Network::TCP, address)));
  }
  const Reply reply = TRY(used->Exchange(ctx, RequestFields(ctx, address, method), Frame(request)));
  connection = std::move(used);
  return MessageOf(reply);
}

}  // namespace lumeris::grpc
