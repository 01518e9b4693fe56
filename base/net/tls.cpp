#include "base/net/tls.h"

#include <algorithm>
#include <array>

#include "base/io/io.h"
#include "base/net/errors.h"
#include "base/net/tls_engine.h"

namespace lumeris::net {
namespace {

constexpr size_t RecordSize = 16 * 1024;
constexpr size_t WriteBatchSize = 4 * RecordSize;

/// Under this context a write sends what fits at once and never waits.
Context EndedContext() {
  const CancelScope scope = Context::Background().WithCancel();
  return scope;
}

}  // namespace

Result<std::unique_ptr<TLSConn>> TLSConn::Client(std::unique_ptr<Conn> transport, const TLSContext& context,
                                                 std::string_view host) {
  auto engine = TRY(Engine::Client(context, host));
  return std::unique_ptr<TLSConn>(new TLSConn(std::move(transport), std::move(engine)));
}

Result<std::unique_ptr<TLSConn>> TLSConn::Server(std::unique_ptr<Conn> transport, const TLSContext& context) {
  auto engine = TRY(Engine::Server(context));
  return std::unique_ptr<TLSConn>(new TLSConn(std::move(transport), std::move(engine)));
}

TLSConn::TLSConn(std::unique_ptr<Conn> transport, std::unique_ptr<Engine> engine)
    : transport(std::move(transport)), engine(std::move(engine)) {}

TLSConn::~TLSConn() {
  SendClosingMessage();
}

Result<> TLSConn::Handshake(const Context& ctx) {
  return RunHandshake(&ctx);
}

Result<> TLSConn::HandshakeNow() {
  return RunHandshake(nullptr);
}

Result<> TLSConn::RunHandshake(const Context* ctx) {
  while (!engine->IsEstablished()) {
    const Result<> step = engine->Handshake();
    // Also after a failure: the alert tells the peer what went wrong.
    const std::lock_guard lock(sending);
    const Result<> sent = SendOutput(ctx != nullptr ? *ctx : Context::Background());
    if (step) {
      return sent;
    }
    if (!step.Is(ErrWouldBlock)) {
      return step;
    }
    TRY(sent);
    if (TRY(Receive(ctx)) == 0) {
      return errors::Format("tls: handshake: %w", io::ErrUnexpectedEOF);
    }
  }
  return {};
}

Result<size_t> TLSConn::Read(const Context& ctx, std::span<char> buffer) {
  return Decrypt(&ctx, buffer);
}

Result<size_t> TLSConn::ReadNow(std::span<char> buffer) {
  return Decrypt(nullptr, buffer);
}

Result<size_t> TLSConn::Decrypt(const Context* ctx, std::span<char> buffer) {
  TRY(RunHandshake(ctx));
  for (;;) {
    Result<size_t> count = engine->Decrypt(buffer);
    if (count || !count.Is(ErrWouldBlock)) {
      return count;
    }
    // The peer may be waiting for our part of a key update or a renewed handshake.
    TRY(SendOutputUnlessBusy(ctx != nullptr ? *ctx : Context::Background()));
    if (TRY(Receive(ctx)) == 0) {
      // Many peers end without the closing message, but none within a record: there somebody else has cut the stream.
      return received.IsWithin() ? Result<size_t>(io::ErrUnexpectedEOF) : size_t{0};
    }
  }
}

void TLSConn::Records::Follow(std::string_view bytes) {
  constexpr size_t HeaderSize = 5;  // Its last two bytes are the length of what follows.
  while (!bytes.empty()) {
    if (bodyLeft > 0) {
      const size_t skipped = std::min(bodyLeft, bytes.size());
      bodyLeft -= skipped;
      bytes.remove_prefix(skipped);
      continue;
    }
    bodyLength = static_cast<uint16_t>(bodyLength << 8 | static_cast<unsigned char>(bytes.front()));
    bytes.remove_prefix(1);
    if (++headerBytes == HeaderSize) {
      headerBytes = 0;
      bodyLeft = bodyLength;
    }
  }
}

Result<size_t> TLSConn::Receive(const Context* ctx) {
  std::array<char, RecordSize> buffer;
  const size_t count = TRY(ctx != nullptr ? transport->Read(*ctx, buffer) : transport->ReadNow(buffer));
  received.Follow({buffer.data(), count});
  engine->AddInput({buffer.data(), count});
  return count;
}

Result<> TLSConn::Write(const Context& ctx, std::string_view bytes) {
  TRY(RunHandshake(&ctx));
  const std::lock_guard lock(sending);
  for (size_t done = 0; done < bytes.size(); done += WriteBatchSize) {
    TRY(engine->Encrypt(bytes.substr(done, WriteBatchSize)));
    TRY(SendOutput(ctx));
  }
  return {};
}

Result<> TLSConn::SendOutput(const Context& ctx) {
  for (std::string records = engine->TakeOutput(); !records.empty(); records = engine->TakeOutput()) {
    TRY(transport->Write(ctx, records));
  }
  return {};
}

// A reader must not queue behind a writer, who may be stuck until we read. That writer sends our records along.
Result<> TLSConn::SendOutputUnlessBusy(const Context& ctx) {
  const std::unique_lock lock(sending, std::try_to_lock);
  return lock ? SendOutput(ctx) : Result<>();
}

void TLSConn::SendClosingMessage() {
  if (const std::unique_lock lock(sending, std::try_to_lock); lock) {
    engine->Finish();
    SendOutput(EndedContext()).Ignore();  // A courtesy: the end of the stream follows anyway.
  }
}

void TLSConn::CloseWrite() {
  SendClosingMessage();
  transport->CloseWrite();
}

void TLSConn::Close() {
  SendClosingMessage();
  transport->Close();
}

std::string TLSConn::NegotiatedProtocol() const {
  return engine->NegotiatedProtocol();
}

std::string TLSConn::CipherSuite() const {
  return engine->CipherSuite();
}

TLSVersion TLSConn::Version() const {
  return engine->Version();
}

}  // namespace lumeris::net
