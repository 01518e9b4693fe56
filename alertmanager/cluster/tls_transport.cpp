/*
 * Carries gossip packets and streams between nodes over TLS connections. Outgoing packets are
 * framed and written to a pooled connection for each address, while each stream gets a connection
 * of its own that begins with an opening frame. Incoming connections are accepted without blocking
 * and given to a stream server, whose Frames handler puts packets into one queue and opened
 * streams into another. NewTLSTransport checks the settings, listens and starts accepting;
 * Shutdown stops accepting before it closes the pool.
 */
#include "alertmanager/cluster/tls_transport.h"

#include <array>
#include <mutex>

#include "alertmanager/cluster/clusterpb/cluster.h"
#include "alertmanager/cluster/metrics.h"
#include "base/cache/lru_map.h"
#include "base/gossip/stream_server.h"
#include "base/io/io.h"
#include "base/logging/logger.h"
#include "base/net/dial.h"
#include "base/net/errors.h"
#include "base/net/input_watch.h"
#include "base/net/listener.h"
#include "base/net/tls.h"
#include "base/os/error.h"
#include "base/os/file.h"
#include "base/tasks/mutex.h"
#include "base/text/byte_order.h"

namespace lumeris::alertmanager::cluster {
namespace {

using clusterpb::MemberlistMessage;

// Sent in each frame and compared for equality by the receiver, so nodes with different values
// can't talk to each other.
constexpr std::string_view FrameVersion = "v0.1.0";
constexpr size_t LengthSize = sizeof(uint32_t);
// Limits the encoded message, without the length before it.
constexpr size_t MaxFrameSize = 64 << 10;
constexpr size_t MaxPooledConnections = 1024;
constexpr Duration PacketTimeout = 10s;
constexpr Duration ShortagePause = 100ms;

Result<std::optional<net::KeyPair>> ReadKeyPair(const std::string& certFile, const std::string& keyFile) {
  // With neither file set there is no certificate. If just one is set, the pair is still read, so
  // a half-filled setting isn't taken for an absent one.
  if (certFile.empty() && keyFile.empty()) {
    return std::nullopt;
  }
  return TRY(net::KeyPair::FromFiles(certFile, keyFile));
}

Result<std::optional<net::CertPool>> ReadPool(const std::string& file) {
  if (file.empty()) {
    return std::nullopt;
  }
  net::CertPool pool;
  // A file without a single certificate is an error, not an empty pool.
  if (!pool.AppendCertsFromPEM(TRY(os::ReadFile(file)))) {
    return errors::Format("no certificates in %s", file);
  }
  return pool;
}

Result<net::TLSContext> ServerContext(const TLSTransportConfig::Server& config) {
  net::TLSConfig tls;
  tls.Certificate = TRY(ReadKeyPair(config.CertFile, config.KeyFile));
  tls.ClientCAs = TRY(ReadPool(config.ClientCAFile));
  tls.ClientAuth = config.ClientAuth;
  tls.CipherSuites = config.CipherSuites;
  tls.Curves = config.CurvePreferences;
  tls.MinVersion = config.MinVersion;
  tls.MaxVersion = config.MaxVersion;
  // The setting speaks of the server's preference and the TLS config of the client's, hence the
  // negation.
  tls.PreferClientCipherSuites = !config.PreferServerCipherSuites;
  return net::TLSContext::ForServer(tls);
}

Result<net::TLSContext> ClientContext(const TLSTransportConfig::Client& config) {
  net::TLSConfig tls;
  tls.Certificate = TRY(ReadKeyPair(config.CertFile, config.KeyFile));
  tls.RootCAs = TRY(ReadPool(config.CAFile));
  tls.ServerName = config.ServerName;
  tls.InsecureSkipVerify = config.InsecureSkipVerify;
  tls.MinVersion = config.MinVersion;
  return net::TLSContext::ForClient(tls);
}

std::string Frame(const MemberlistMessage& message) {
  const std::string encoded = MUST(protobuf::Marshal(message));
  std::string frame;
  // The length is four bytes, lowest first, and doesn't count itself: a message of 300 bytes
  // starts with 2C 01 00 00.
  text::AppendLittleEndian(frame, static_cast<uint32_t>(encoded.size()));
  return frame + encoded;
}

Result<net::Address> ParseAddress(std::string_view text) {
  const net::HostPort parts = TRY(net::SplitHostPort(text));
  // Host names aren't resolved here; the sender has to give an IP address.
  const std::optional<net::IP> host = net::ParseIP(parts.Host);
  if (!host) {
    return errors::Format("address %s: no IP address", text);
  }
  const uint16_t port = TRY(net::ParsePort(parts.Port));
  return net::Address{.Host = *host, .Port = port};
}

Result<std::unique_ptr<net::Conn>> DialTLS(const Context& ctx, const std::string& address, Duration timeout,
                                           const net::TLSContext& tls) {
  // One limit covers both dialing and handshake. With 10s, a dial that takes 4s leaves 6s for the
  // handshake.
  const CancelScope limited = ctx.WithTimeout(timeout);
  const net::HostPort parts = TRY(net::SplitHostPort(address));
  auto conn = TRY(net::TLSConn::Client(TRY(net::Dial(limited, net::Network::TCP, address)), tls, parts.Host));
  // Finishing the handshake here makes its failure a failure to dial, before the caller gets a
  // connection.
  TRY(conn->Handshake(limited));
  return conn;
}

/// The connection for packets to one address. Waiting for a silent node delays no packets to other ones.
class Link {
 public:
  Result<> Write(const Context& ctx, const std::string& address, const net::TLSContext& tls, std::string_view frame) {
    // Held through dialing and writing, so that two senders neither dial twice nor mix the bytes
    // of their frames. The wait for a turn ends with ctx.
    const tasks::Mutex::Guard turn = TRY(mutex.Lock(ctx));
    // Empty at first and after a failed write, so the connection is made on demand.
    if (!conn) {
      conn = TRY_OR(DialTLS(ctx, address, PacketTimeout, tls), errors::Format("failed to dial: %w", error));
    }
    conn->SetWriteDeadline(tasks::DeadlineAfter(PacketTimeout));
    if (const Result<> written = conn->Write(ctx, frame); !written) {
      // Part of the frame may have gone out, and the receiver would take the next frame for the
      // rest of it. Hence the connection is dropped and the next packet dials anew; this one isn't
      // sent again.
      conn.reset();
      return errors::Format("failed to write packet: %w", written.Err());
    }
    return {};
  }

 private:
  tasks::Mutex mutex;
  std::unique_ptr<net::Conn> conn;
};

class TLSTransport final : public gossip::Transport {
 public:
  TLSTransport(const logging::Logger& logger, tasks::Clock& clock, prom::Registry& registry,
               std::unique_ptr<net::Listener> listener, net::TLSContext serverContext, net::TLSContext clientContext)
      : logger(logger),
        listener(std::move(listener)),
        serverContext(std::move(serverContext)),
        clientContext(std::move(clientContext)),
        metrics(registry),
        packetsSent(AddCounter("packet_bytes_sent_total",
                               "The number of packet bytes sent to outgoing connections (excluding internal "
                               "metadata).")),
        packetsRcvd(AddCounter("packet_bytes_received_total",
                               "The number of packet bytes received from incoming connections (excluding internal "
                               "metadata).")),
        streamsSent(AddCounter("stream_connections_sent_total", "The number of stream connections sent.")),
        streamsRcvd(AddCounter("stream_connections_received_total", "The number of stream connections received.")),
        readErrs(AddCounter("read_errors_total",
                            "The number of errors encountered while reading from incoming connections.")),
        writeErrs(metrics.AddVec<prom::Counter>(
            Named("write_errors_total", "The number of errors encountered while writing to outgoing connections."),
            {"connection_type"})),
        streamServer(std::make_unique<gossip::StreamServer>(clock)) {}

  Result<> Start() {
    // The callback keeps this object's address, so the transport must not move from here on.
    // Shutdown uses `accepting` and therefore needs a successful Start.
    accepting = TRY(net::InputWatch::Start(listener->Descriptor(), [this] { AcceptAll(); }));
    return {};
  }

  Result<net::Address> FinalAdvertiseAddr(std::string_view ip, uint16_t port) override {
    // Until this is called, packets name the listener's own address as their sender.
    ownAddress = TRY(gossip::AdvertisedAddress(ip, port, listener->Addr()));
    return ownAddress;
  }

  Result<> WriteTo(const Context& ctx, std::string_view packet, const net::Address& to) override {
    const std::string frame = Frame({.Version = std::string(FrameVersion),
                                     .Kind = clusterpb::MessageKind::PACKET,
                                     .FromAddr = ownAddress.String(),
                                     .Msg = std::string(packet)});
    const Result<> written = WriteFrame(ctx, frame, to.String());
    if (!written) {
      writeErrs.With({"packet"}).Inc();
      return written;
    }
    // Counts the payload alone, without frame and sender address. Success means that the bytes
    // were written, not that the other node has handled them.
    packetsSent.Add(double(packet.size()));
    return {};
  }

  tasks::Queue<gossip::ReceivedPacket>& PacketCh() override { return packetCh; }
  tasks::Queue<std::unique_ptr<net::Conn>>& StreamCh() override { return streamCh; }

  Result<std::unique_ptr<net::Conn>> DialTimeout(const Context& ctx, std::string_view address,
                                                 Duration timeout) override {
    auto stream = OpenStream(ctx, std::string(address), timeout);
    if (!stream) {
      writeErrs.With({"stream"}).Inc();
    } else {
      streamsSent.Inc();
    }
    return stream;
  }

  Result<> Shutdown() override {
    logger.Debug("shutting down tls transport");
    // The order matters: first no new connections, then no more accepting, and only then does the
    // stream server go, since AcceptAll hands connections to it.
    listener->Close();
    accepting->Stop();
    streamServer.reset();
    const std::lock_guard lock(mutex);
    // Makes a later WriteFrame fail instead of filling the pool again. A link that is being
    // written to lives on until its writer lets go of it.
    isClosed = true;
    links = {};
    return {};
  }

 private:
  /// What arrives on a connection from another node: packets, or the opening of a stream.
  class Frames final : public gossip::StreamHandler {
   public:
    explicit Frames(TLSTransport& transport) : transport(transport) {}

    Result<> Continue(const Context& ctx, net::Conn& conn) override {
      const Result<> outcome = ReadAll(ctx, conn);
      // Running out of bytes for now is no error. What was read stays in `frame`, and the next
      // call goes on from there.
      if (!outcome && !outcome.Is(net::ErrWouldBlock)) {
        transport.CountReadError("error reading from connection", outcome.Err());
      }
      return outcome;
    }

    // A new connection owes its first message, so it counts as inside one even before any byte has
    // come. Later it is between messages whenever `frame` is empty.
    bool IsInMessage() const override { return isFirst || !frame.empty(); }

    void Finish(const Context& ctx, std::unique_ptr<net::Conn> conn) override {
      // The queue has no buffer, so this waits until someone takes the stream, and only a stream
      // that was taken is counted.
      if (transport.streamCh.Send(ctx, std::move(conn))) {
        transport.streamsRcvd.Inc();
      }
    }

   private:
    /// Ends with the opening of a stream, and takes no byte beyond that.
    Result<> ReadAll(const Context& ctx, net::Conn& conn) {
      for (;;) {
        // When a call resumes in the middle of a message, the length is already in `frame`; this
        // then returns at once and the size is read again from the same four bytes.
        TRY(ReadUpTo(conn, LengthSize, "error reading message length"));
        const size_t size = text::ReadLittleEndian<uint32_t>(frame);
        // Checked before the body is read, so that a connection makes `frame` hold at most 65536 +
        // 4 bytes.
        if (size > MaxFrameSize) {
          return errors::Format("a message of %d bytes is too large", size);
        }
        TRY(ReadUpTo(conn, LengthSize + size, "error reading message"));
        const auto message = TRY_OR(protobuf::Unmarshal<MemberlistMessage>(frame.substr(LengthSize)),
                                    errors::Format("error parsing message: %w", error));
        // The message has been parsed into its own object, so the buffer is free for the next one.
        // From here on the connection counts as idle until more bytes come.
        frame.clear();
        isFirst = false;
        if (message.Version != FrameVersion) {
          return errors::New("tls memberlist message version incompatible");
        }
        if (message.Kind == clusterpb::MessageKind::STREAM) {
          return {};
        }
        if (message.Kind != clusterpb::MessageKind::PACKET) {
          return errors::New("could not read from either stream or packet channel");
        }
        const net::Address from =
            TRY_OR(ParseAddress(message.FromAddr), errors::Format("error parsing packet sender address: %w", error));
        // Waits until the packet is taken, so a slow reader of the queue holds up further reading
        // from this connection.
        TRY(transport.packetCh.Send(ctx, {message.Msg, from}));
        transport.packetsRcvd.Add(double(message.Msg.size()));
      }
    }

    // `size` is the total that `frame` should hold, not the number of bytes to add. Nothing beyond
    // it is read, because bytes after a stream's opening belong to whoever takes the stream.
    Result<> ReadUpTo(net::Conn& conn, size_t size, std::string_view failure) {
      std::array<char, 4096> buffer;
      while (frame.size() < size) {
        const Result<size_t> count =
            conn.ReadNow(std::span(buffer).first(std::min(buffer.size(), size - frame.size())));
        if (count.Is(net::ErrWouldBlock)) {
          return count.Err();
        }
        // A count of 0 means that the other side has closed the connection.
        if (!count || *count == 0) {
          return errors::Format("%s: %w", failure, count ? Error(io::ErrUnexpectedEOF) : count.Err());
        }
        frame.append(buffer.data(), *count);
      }
      return {};
    }

    TLSTransport& transport;
    std::string frame;  ///< With its length.
    bool isFirst = true;
  };

  static prom::Options Named(std::string name, std::string help) {
    return {
        .Namespace = "alertmanager", .Subsystem = "tls_transport", .Name = std::move(name), .Help = std::move(help)};
  }
  prom::Counter& AddCounter(std::string name, std::string help) {
    return metrics.Add<prom::Counter>(Named(std::move(name), std::move(help)));
  }

  void CountReadError(std::string_view what, const Error& error) {
    readErrs.Inc();
    logger.Debug(what, "err", error);
  }

  void AcceptAll() {
    for (;;) {
      // Takes connections until none is waiting, so that one wake-up serves all that have arrived.
      Result<std::unique_ptr<net::Conn>> conn = listener->AcceptNow();
      if (conn.Is(net::ErrWouldBlock) || conn.Is(net::ErrClosed)) {
        return;
      }
      if (!conn) {
        CountReadError("error accepting connection", conn.Err());
        // When the system lacks resources, the attempt is repeated after a pause instead of at
        // once, which would only fail again in a busy loop.
        if (conn.Is(os::ErrShortage)) {
          retry.Set(ShortagePause);
        }
        return;
      }
      Result<std::unique_ptr<net::TLSConn>> secured = net::TLSConn::Server(std::move(*conn), serverContext);
      if (secured) {
        // Each connection gets its own Frames, which holds its half-read message.
        streamServer->Admit(std::move(*secured), std::make_unique<Frames>(*this));
      } else {
        // The failure concerns this connection alone, so the loop goes on to the next.
        CountReadError("error accepting connection", secured.Err());
      }
    }
  }

  Result<> WriteFrame(const Context& ctx, std::string_view frame, const std::string& address) {
    std::shared_ptr<Link> link;
    {
      // Guards only the search for the link. Dialing and writing happen after its release, so a
      // slow node doesn't block senders to others.
      const std::lock_guard lock(mutex);
      if (isClosed) {
        return errors::New("failed to dial: connection pool closed");
      }
      if (const std::shared_ptr<Link>* known = links.Find(address)) {
        // Copies the shared pointer while the lock is held, so the link survives its removal from
        // the pool by another sender.
        link = *known;
      } else {
        link = std::make_shared<Link>();
        links.Put(address, link);
        // The 1025th address pushes out the oldest link, which brings the pool back to 1024.
        if (links.Size() > MaxPooledConnections) {
          links.TakeOldest();  // Closed as soon as nobody writes to it.
        }
      }
    }
    return link->Write(ctx, address, clientContext, frame);
  }

  Result<std::unique_ptr<net::Conn>> OpenStream(const Context& ctx, const std::string& address, Duration timeout) {
    // Not taken from the pool, since the caller becomes the owner of a stream's connection.
    auto conn = TRY_OR(DialTLS(ctx, address, timeout, clientContext), errors::Format("failed to dial: %w", error));
    // The time starts afresh after dialing: with a timeout of 5s, dialing and writing may take up
    // to 5s each.
    conn->SetWriteDeadline(tasks::DeadlineAfter(timeout));
    // Kind is left at its default, which ReadAll on the other side must see as STREAM. The empty
    // message only tells it that a stream follows.
    TRY_OR(conn->Write(ctx, Frame({.Version = std::string(FrameVersion), .FromAddr = "", .Msg = ""})),
           errors::Format("failed to create stream connection: %w", error));
    return conn;
  }

  const logging::Logger& logger;
  const std::unique_ptr<net::Listener> listener;
  const net::TLSContext serverContext;
  const net::TLSContext clientContext;
  // Has to be declared after `listener`, which its initial value comes from.
  net::Address ownAddress = listener->Addr();  ///< Where answers to packets are to go.

  // Declared before the counters, since they are references to what is added here.
  Metrics metrics;
  prom::Counter& packetsSent;
  prom::Counter& packetsRcvd;
  prom::Counter& streamsSent;
  prom::Counter& streamsRcvd;
  prom::Counter& readErrs;
  prom::CounterVec& writeErrs;

  // Unbuffered: a sender waits until its item is taken.
  tasks::Queue<gossip::ReceivedPacket> packetCh{0};
  tasks::Queue<std::unique_ptr<net::Conn>> streamCh{0};

  // Guards `isClosed` and `links`; the links have their own locks for writing.
  std::mutex mutex;
  bool isClosed = false;
  cache::LruMap<std::shared_ptr<Link>> links;

  // These three come last so that they are destroyed first: the timer, then the watch that it
  // wakes, then the server that the watch's callback feeds, all before the queues and TLS
  // contexts.
  std::unique_ptr<gossip::StreamServer> streamServer;
  std::unique_ptr<net::InputWatch> accepting;
  tasks::Timer retry{tasks::Clock::System(), [this] { accepting->Wake(); }};
};

}  // namespace

Result<std::unique_ptr<gossip::Transport>> NewTLSTransport(const Context& ctx, const logging::Logger& logger,
                                                           tasks::Clock& clock, prom::Registry& registry,
                                                           const std::string& bindAddr, uint16_t bindPort,
                                                           const TLSTransportConfig& config) {
  // Both TLS settings are checked before the port is opened, so a bad file or option leaves no
  // listener behind.
  auto serverContext =
      TRY_OR(ServerContext(config.ServerConfig), errors::Format("invalid TLS server config: %w", error));
  auto clientContext =
      TRY_OR(ClientContext(config.ClientConfig), errors::Format("invalid TLS client config: %w", error));
  // Only a literal IP address will do; "localhost" is refused.
  if (!net::ParseIP(bindAddr)) {
    return errors::Format("invalid bind address \"%s\"", bindAddr);
  }
  auto listener = TRY_OR(net::Listen(ctx, net::Network::TCP, net::JoinHostPort(bindAddr, std::to_string(bindPort))),
                         errors::Format("failed to start TLS listener on %q port %d: %w", bindAddr, bindPort, error));
  auto transport = std::make_unique<TLSTransport>(logger, clock, registry, std::move(listener),
                                                  std::move(serverContext), std::move(clientContext));
  // Accepting begins only once the transport is complete, because connections may arrive as soon
  // as the watch runs.
  TRY(transport->Start());
  return transport;
}

}  // namespace lumeris::alertmanager::cluster
