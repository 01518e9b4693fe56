/*
 * Delivers batches to Jaeger in two ways: as one HTTP POST to a collector, or as UDP datagrams to
 * an agent, split to keep within a size limit. Both encode each span first and then wrap the
 * results in a batch. The agent's exporter keeps its connection and sequence number from one
 * export to the next without a lock, so its exports must not overlap.
 */
#include "base/http/client.h"
#include "base/net/dial.h"
#include "base/tasks/clock.h"
#include "pkg/infra/tracing/tracingimpl/exporters.h"
#include "pkg/infra/tracing/tracingimpl/jaeger_encoding.h"

namespace lumeris::tracing::tracingimpl {
namespace {

class CollectorExporter final : public Exporter {
 public:
  CollectorExporter(CollectorEndpoint endpoint, const Origin& origin)
      : endpoint(std::move(endpoint)), encoder(thrift::Protocol::Binary, origin) {}

  Result<> Export(const Context& ctx, std::span<const SpanData> spans) override {
    std::vector<std::string> encoded;
    for (const SpanData& span : spans) {
      encoded.push_back(encoder.EncodeSpan(span));
    }
    http::Request request{.Context = ctx, .Method = "POST", .URL = endpoint.URL};
    request.Header.Set("Content-Type", "application/x-thrift");
    request.SetBody(encoder.EncodeBatch(encoded));
    if (!endpoint.User.empty()) {
      request.SetBasicAuth(endpoint.User, endpoint.Password);
    }

    // Followed, most redirects would turn into a GET that succeeds without the spans.
    const http::Client client{.FollowRedirects = false};
    const http::Response response = TRY(client.Do(std::move(request)));
    // Read to its end, the connection serves the next batch.
    io::ReadAll(*response.Body, MaxAnswerSize).Ignore();
    // The integer division keeps the hundreds: 202 gives 2 and passes, while 302 and 404 fail.
    if (response.StatusCode / 100 != 2) {
      return errors::Format("the Jaeger collector answered %s", response.Status);
    }
    return {};
  }

 private:
  static constexpr size_t MaxAnswerSize = 64 * 1024;

  const CollectorEndpoint endpoint;
  const JaegerEncoder encoder;
};

class AgentExporter final : public Exporter {
 public:
  AgentExporter(std::string address, Duration reconnectInterval, const Origin& origin, const tasks::Clock& clock)
      : address(std::move(address)),
        reconnectInterval(reconnectInterval),
        clock(clock),
        encoder(thrift::Protocol::Compact, origin),
        overhead(encoder.EncodeBatch({}).size() + MaxEnvelopeSize) {}

  Result<> Export(const Context& ctx, std::span<const SpanData> spans) override {
    TRY(Connect(ctx));
    Result<> outcome;
    std::vector<std::string> packed;
    size_t size = overhead;
    for (const SpanData& span : spans) {
      std::string encoded = encoder.EncodeSpan(span);
      // Measured against an otherwise empty datagram, so a span that fails here fits nowhere. It
      // is skipped and its error kept until the others are sent; of several such errors the last
      // is returned.
      if (overhead + encoded.size() > MaxDatagramSize) {
        outcome = errors::Format("a span of %d bytes is too large for the Jaeger agent", encoded.size());
        continue;
      }
      // With an overhead of 100 and spans of 30,000, 30,000 and 10,000 bytes, the third would make
      // 70,100. The first two are sent, and the third starts a new datagram at 10,100. `packed` is
      // not empty here, since a span on its own has passed the check above.
      if (size + encoded.size() > MaxDatagramSize) {
        // A failed write ends the export at once, and the spans after it are not sent.
        TRY(Emit(ctx, std::exchange(packed, {})));
        size = overhead;
      }
      size += encoded.size();
      packed.push_back(std::move(encoded));
    }
    if (!packed.empty()) {
      TRY(Emit(ctx, packed));
    }
    return outcome;
  }

 private:
  /// What agents read at once, unless they are told otherwise.
  static constexpr size_t MaxDatagramSize = 65'000;
  /// The call around a batch, and the length of its list.
  static constexpr size_t MaxEnvelopeSize = 32;

  Result<> Connect(const Context& ctx) {
    // With an interval of zero the first connection is kept for good.
    if (conn && (reconnectInterval == Duration::zero() || clock.Since(connected) < reconnectInterval)) {
      return {};
    }
    // Set before dialing, so after a failed attempt the old connection is used for a full interval
    // before the next try. Without an old one, every export dials again.
    connected = clock.Monotonic();
    Result<std::unique_ptr<net::Conn>> dialed = net::Dial(ctx, net::Network::UDP, address);
    if (dialed) {
      conn = *std::move(dialed);
      return {};
    }
    // While the name does not resolve, the agent is most likely still where it was.
    return conn ? Result<>() : dialed.Status();
  }

  Result<> Emit(const Context& ctx, std::span<const std::string> spans) {
    thrift::StructWriter arguments(thrift::Protocol::Compact);
    arguments.Struct(1, encoder.EncodeBatch(spans));
    // A one-way call gets no reply, so success only means that the datagram was written, not that
    // the agent took it.
    return conn->Write(ctx, thrift::CompactOnewayCall("emitBatch", ++sequence, std::move(arguments).Finish()));
  }

  const std::string address;
  const Duration reconnectInterval;
  const tasks::Clock& clock;
  // Must stay above `overhead`, which is worked out by encoding an empty batch.
  const JaegerEncoder encoder;
  const size_t overhead;
  std::unique_ptr<net::Conn> conn;
  Instant connected;
  uint32_t sequence = 0;
};

}  // namespace

Result<url::URL> ParseEndpoint(std::string_view text) {
  Result<url::URL> parsed = url::Parse(text);
  // The order matters: the scheme and host may only be read once parsing has succeeded.
  if (!parsed || (parsed->Scheme != "http" && parsed->Scheme != "https") || parsed->Host.empty()) {
    return errors::New("not an http or https URL");
  }
  return parsed;
}

std::unique_ptr<Exporter> NewJaegerCollectorExporter(CollectorEndpoint endpoint, const Origin& origin) {
  return std::make_unique<CollectorExporter>(std::move(endpoint), origin);
}

std::unique_ptr<Exporter> NewJaegerAgentExporter(std::string address, Duration reconnectInterval, const Origin& origin,
                                                 const tasks::Clock& clock) {
  return std::make_unique<AgentExporter>(std::move(address), reconnectInterval, origin, clock);
}

}  // namespace lumeris::tracing::tracingimpl
