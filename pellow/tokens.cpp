/*
 * Turns the byte stream of a server's answer into tokens that a caller pulls one by one, while
 * errors, messages and changes of the environment are taken in on the way. Next asks ReadToken,
 * which draws its bytes through Input from NextPiece and so from the session's packets. Rows are
 * announced first and their cells read later, or skipped by the following Next. A timeout or an
 * ended context leads to a stop request, after which reading goes on until the server confirms. A
 * stream that can't be followed ends both answer and session.
 */
#include "pellow/tokens.h"

#include "base/io/io.h"
#include "base/net/errors.h"
#include "base/os/console.h"
#include "base/text/byte_order.h"
#include "base/text/strings.h"
#include "base/text/utf16.h"
#include "pellow/env_changes.h"
#include "pellow/input.h"
#include "pellow/requests.h"

namespace lumeris::pellow {
namespace {

/// How long a server may take to confirm that it has stopped.
constexpr Duration ConfirmationTimeout = 5s;
/// Of one message. Callers see the last of them.
constexpr size_t MaxErrors = 100;

enum class TokenByte : uint8_t {
  ReturnStatus = 0x79,
  ColMetadata = 0x81,
  Order = 0xA9,
  Error = 0xAA,
  Info = 0xAB,
  ReturnValue = 0xAC,
  LoginAck = 0xAD,
  FeatureExtAck = 0xAE,
  Row = 0xD1,
  NbcRow = 0xD2,
  EnvChange = 0xE3,
  SSPI = 0xED,
  Done = 0xFD,
  DoneProc = 0xFE,
  DoneInProc = 0xFF,
};

// A byte without a case prints as its number: 0xA4 gives "token(164)", and ReturnValue gives
// "token(172)".
std::string String(TokenByte token) {
  switch (token) {
    case TokenByte::ReturnStatus:
      return "tokenReturnStatus";
    case TokenByte::ColMetadata:
      return "tokenColMetadata";
    case TokenByte::Order:
      return "tokenOrder";
    case TokenByte::Error:
      return "tokenError";
    case TokenByte::Info:
      return "tokenInfo";
    case TokenByte::LoginAck:
      return "tokenLoginAck";
    case TokenByte::Row:
      return "tokenRow";
    case TokenByte::NbcRow:
      return "tokenNbcRow";
    case TokenByte::EnvChange:
      return "tokenEnvChange";
    case TokenByte::SSPI:
      return "tokenSSPI";
    case TokenByte::Done:
      return "tokenDone";
    case TokenByte::DoneProc:
      return "tokenDoneProc";
    case TokenByte::DoneInProc:
      return "tokenDoneInProc";
    default:
      return text::Format("token(%d)", static_cast<int>(token));
  }
}

// Errors and infos share this layout. The leading length is dropped, since the fields themselves
// decide where the token ends.
Result<ServerError> ReadServerMessage(Input& in) {
  TRY(in.Uint16());
  ServerError message;
  message.Number = static_cast<int32_t>(TRY(in.Uint32()));
  message.State = TRY(in.Byte());
  message.Class = TRY(in.Byte());
  message.Message = TRY(in.UsVarChar());
  message.ServerName = TRY(in.BVarChar());
  message.ProcName = TRY(in.BVarChar());
  message.LineNo = static_cast<int32_t>(TRY(in.Uint32()));
  return message;
}

// Leaves done.Errors alone, so errors that came before the done token are still there after it.
Result<> ReadCounts(Input& in, Done& done) {
  done.Status = TRY(in.Uint16());
  done.CurCmd = TRY(in.Uint16());
  done.RowCount = TRY(in.Uint64());
  return {};
}

/// Null where there is no metadata.
Result<std::shared_ptr<const Columns>> ReadColumns(Input& in) {
  constexpr uint16_t NoMetadata = 0xFFFF;
  const uint16_t count = TRY(in.Uint16());
  // A count of 0 gives an empty list instead. The difference matters to BeginRow, which refuses a
  // row after null.
  if (count == NoMetadata) {
    return nullptr;
  }
  auto columns = std::make_shared<Columns>();
  for (int i = 0; i < count; i++) {
    ColumnStruct column;
    column.UserType = TRY(in.Uint32());
    column.Flags = TRY(in.Uint16());
    column.Type = TRY(ReadTypeInfo(in));
    column.ColName = TRY(in.BVarChar());
    columns->push_back(std::move(column));
  }
  return columns;
}

Result<LoginAck> ReadLoginAck(Input& in) {
  constexpr size_t NameAt = 6;
  constexpr size_t SizeWithoutName = 10;
  const std::string_view token = TRY(in.Take(TRY(in.Uint16())));
  // Below 10 bytes the name size is taken as 0, which avoids reading the length byte out of range
  // and makes the check below fail. The length counts UTF-16 units, hence the doubling: a 7 asks
  // for 10 + 14 = 24 bytes.
  const size_t nameSize = token.size() < SizeWithoutName ? 0 : 2 * static_cast<uint8_t>(token[NameAt - 1]);
  if (token.size() != SizeWithoutName + nameSize) {
    return BrokenStream("invalid size of login acknowledgement: %d", token.size());
  }
  return LoginAck{.Interface = static_cast<uint8_t>(token[0]),
                  .TDSVersion = text::ReadBigEndian<uint32_t>(token.substr(1)),
                  .ProgName = text::FromUTF16LE(token.substr(NameAt, nameSize)),
                  .ProgVer = text::ReadBigEndian<uint32_t>(token.substr(NameAt + nameSize))};
}

Result<> SkipFeatures(Input& in) {
  constexpr uint8_t Terminator = 0xFF;
  constexpr int MaxFeatures = 8;
  // Seven features and the terminator fit into the eight rounds. An eighth feature is still
  // skipped, and then the loop runs out and fails.
  for (int i = 0; i < MaxFeatures; i++) {
    if (TRY(in.Byte()) == Terminator) {
      return {};
    }
    TRY(in.Skip(TRY(in.Uint32())));
  }
  return errors::New("parsed more than 7 featureAck's, protocol implementation error?");
}

}  // namespace

// The status can carry the error bit though no error token came. IsError is then true with an
// empty list, and the fixed text stands in.
Error Done::GetError() const {
  return errors::Of(Errors.empty() ? pellow::ServerError{.Message = "Request failed but didn't provide reason"}
                                   : Errors.back());
}

/// The input is one message at a time.
class ResponseReader::State final : public Input {
 public:
  // The session and the outputs aren't copied, so both must outlive the reader: even its
  // destructor may still read tokens and assign values.
  State(const Context& ctx, Session& session, Outputs* outputs) : ctx(ctx), session(session), outputs(outputs) {
    Debug("initiating response reading");
  }

  Result<Token> Next() {
    while (!isOver) {
      const auto token = ReadToken();
      if (!token) {
        return GiveUp(token.Err()).Err();
      }
      // A value that couldn't be assigned is no fault of the stream. The error is handed out once,
      // and the next call reads on from here.
      if (unassigned) {
        return *std::exchange(unassigned, std::nullopt);
      }
      // From the stop request on, tokens are dropped until the answer is over, and then the cause
      // is returned in their place. Calls after that get End.
      if (stopCause) {
        if (isOver) {
          return *stopCause;
        }
      } else if (*token) {
        return **token;
      }
    }
    return Token::End;
  }

  // A failure between two cells leaves an unknown position in the stream, so the session is given
  // up. If a stop is asked for during the cells but they still arrive, this succeeds and the
  // following Next reports the cause.
  Result<> ReadRow(std::span<sql::Value> row) {
    const Result<> read = ReadCells(row);
    return read ? read : GiveUp(read.Err());
  }

  void Close() {
    // An answer that has arrived whole is read faster than the server confirms a stop.
    if (!isOver && !messageEnded && !stopCause) {
      // If the request can't be sent, GiveUp sets isOver, and the loop below has nothing to wait
      // for.
      if (const Result<> asked = AskToStop(ErrCanceled); !asked) {
        GiveUp(asked.Err()).Ignore();
      }
    }
    // Results are ignored, yet the loop ends: each call either moves on through the stream or, on
    // a failure to read, sets isOver.
    while (!isOver) {
      Next().Ignore();
    }
  }

  // New metadata replaces the pointer and not the list, so a caller who holds a copy keeps the
  // columns that belong to its rows.
  std::shared_ptr<const pellow::Columns> Columns;
  pellow::Done Done;  ///< Its errors are those of the whole message.
  // Its error list stays empty, because ReadError adds to Done alone.
  pellow::Done DoneInProc;
  bool IsInProc = false;
  int32_t ReturnStatus = 0;
  std::string SSPI;

 private:
  Result<std::string_view> NextPiece() override {
    while (!messageEnded) {
      const Packet packet = TRY(AwaitPacket());
      if (packet.Type != PacketType::Reply) {
        return errors::Format("unexpected packet type in reply: got %v, expected %v", static_cast<int>(packet.Type),
                              static_cast<int>(PacketType::Reply));
      }
      messageBegun = true;
      messageEnded = packet.Final;
      // An empty view stands for the end of the message, so a packet without payload must be
      // passed over, not handed on.
      if (!packet.Payload.empty()) {
        return packet.Payload;
      }
    }
    return std::string_view();
  }

  /// A wait that ends early only asks the server to stop. Reading goes on, so that nothing is left half read.
  Result<Packet> AwaitPacket() {
    while (true) {
      // Once a stop has been asked for, ctx no longer counts: it may be over already and would end
      // the wait for the confirmation at once.
      const Result<Packet> packet = session.Buffer.ReadPacket(stopCause ? confirmation : ctx);
      if (packet) {
        return packet;
      }
      // Where the context has ended and the read has timed out as well, the context's error is the
      // one kept as the cause.
      const bool timedOut = net::IsTimeout(packet.Err());
      if (stopCause) {
        // The connection's own limit may be shorter than the time that a confirmation gets.
        if (!timedOut || confirmation.IsDone()) {
          return packet.Err();
        }
      } else if (ctx.IsDone()) {
        Debug("got cancel message, sending attention signal to server");
        TRY(AskToStop(ctx.Check().Err()));
      } else if (timedOut) {
        Debug("got timeout error, sending attention signal to server");
        TRY(AskToStop(packet.Err()));
      } else {
        return packet.Err();
      }
    }
  }

  Result<> AskToStop(const Error& cause) {
    // Set before sending, so that GiveUp reports this cause even if the request itself fails.
    stopCause = cause;
    // One limit covers everything up to the confirmation; it doesn't start anew with each packet.
    confirmation = ctx.Detached().WithTimeout(ConfirmationTimeout);
    const Result<> sent = SendAttention(confirmation, session.Buffer);
    if (!sent) {
      Debug("failed to send attention signal %v", sent.Err());
    }
    return sent;
  }

  /// After this nobody knows where the next answer begins.
  Result<> GiveUp(const Error& failure) {
    if (session.Logs(LogErrors)) {
      session.Log.Println(
          text::Concat(messageBegun ? "ERROR: Intercepted panic " : "ERROR: BeginRead failed ", failure.Text()));
    }
    isOver = true;
    session.GiveUp();
    // The cause of the stop goes first, since a failure after it is often just its consequence.
    return stopCause ? *stopCause : failure;
  }

  /// Nothing for a token that only concerns the session.
  Result<std::optional<Token>> ReadToken() {
    // The cells stand before the next token byte and must be consumed first. Columns still
    // describes them, as new metadata is read only further down.
    if (hasUnreadRow) {
      skipped.resize(Columns->size());
      TRY(ReadCells(skipped));
    }
    // A final done token reads out the message itself, so an end found here means that this token
    // is absent.
    if (TRY(AtEnd())) {
      return io::ErrEOF;
    }
    const auto token = static_cast<TokenByte>(TRY(Byte()));
    if (session.Logs(LogDebug)) {
      session.Log.Printf("got token %v", String(token));
    }
    switch (token) {
      case TokenByte::Row:
      case TokenByte::NbcRow:
        TRY(BeginRow(token == TokenByte::NbcRow));
        return Token::Row;
      case TokenByte::ColMetadata:
        Columns = TRY(ReadColumns(*this));
        return Token::Columns;
      case TokenByte::Done:
      case TokenByte::DoneProc:
        TRY(ReadDone());
        return Token::Done;
      case TokenByte::DoneInProc:
        TRY(ReadCounts(*this, DoneInProc));
        IsInProc = true;
        LogRowCount(DoneInProc);
        return Token::DoneInProc;
      case TokenByte::ReturnStatus:
        ReturnStatus = static_cast<int32_t>(TRY(Uint32()));
        return Token::ReturnStatus;
      case TokenByte::ReturnValue:
        TRY(ReadReturnValue());
        return std::nullopt;
      case TokenByte::Order:
        TRY(Skip(TRY(Uint16())));
        return Token::Order;
      case TokenByte::Error:
        TRY(ReadError());
        return std::nullopt;
      case TokenByte::Info:
        TRY(ReadInfo());
        return std::nullopt;
      case TokenByte::EnvChange:
        TRY(ReadEnvChange());
        return std::nullopt;
      case TokenByte::LoginAck:
        session.Login = TRY(ReadLoginAck(*this));
        return Token::LoginAck;
      case TokenByte::FeatureExtAck:
        TRY(SkipFeatures(*this));
        return std::nullopt;
      case TokenByte::SSPI:
        SSPI = TRY(Take(TRY(Uint16())));
        // No done token is awaited after this one. The rest of the message is read out, so that
        // the next reader starts at a new message.
        TRY(EndMessage());
        isOver = true;
        return Token::SSPI;
    }
    // An unknown token can't be skipped, because the way to find its end differs from kind to
    // kind.
    return errors::Format("unknown token type returned: %v", String(token));
  }

  Result<> BeginRow(bool hasNullBitmap) {
    if (!Columns) {
      return BrokenStream("row without columns");
    }
    nulls.clear();
    if (hasNullBitmap) {
      // One bit for each column, rounded up to whole bytes: 8 columns take 1 byte, 9 take 2.
      // Without a bitmap the string stays empty, which ReadCells takes as no nulls by bit.
      TRY(Append((Columns->size() + 7) / 8, nulls));
    }
    hasUnreadRow = true;
    return {};
  }

  // The row must have one value for each column. With fewer, the cells left over would be taken
  // for tokens; with more, the index would run past Columns.
  Result<> ReadCells(std::span<sql::Value> row) {
    hasUnreadRow = false;
    for (size_t i = 0; i < row.size(); i++) {
      // The lowest bit comes first: column 10 is bit 2 of byte 1. A cell marked here has no bytes
      // in the stream, so ReadValue must not be called for it.
      if (!nulls.empty() && (static_cast<unsigned char>(nulls[i / 8]) >> (i % 8) & 1U) != 0) {
        row[i].SetNull();
      } else {
        TRY(ReadValue((*Columns)[i].Type, *this, row[i]));
      }
    }
    return {};
  }

  Result<> ReadDone() {
    TRY(ReadCounts(*this, Done));
    IsInProc = false;
    Debug("got DONE or DONEPROC status=%d", Done.Status);
    if ((Done.Status & Done::ServerError) != 0) {
      return errors::New("SQL Server had internal error");
    }
    LogRowCount(Done);
    // The attention bit counts only after a stop request. It then ends the answer even if the More
    // bit is set.
    const bool confirmsStop = stopCause && (Done.Status & Done::Attention) != 0;
    if ((Done.Status & Done::More) != 0 && !confirmsStop) {
      return {};
    }
    // This may wait for packets and so ask for a stop itself, which is why stopCause is tested
    // again below.
    TRY(EndMessage());
    if (confirmsStop) {
      Debug("got cancellation confirmation from server");
    } else if (stopCause) {
      Debug("response finished but waiting for attention ack");
      // The answer was complete before the stop took effect, so the confirmation comes in a
      // message of its own. Without the reset NextPiece would report the end instead of reading
      // it.
      messageBegun = messageEnded = false;
      return {};
    }
    Debug("response finished");
    isOver = true;
    return {};
  }

  /// Drops what is left of the message.
  Result<> EndMessage() {
    while (!TRY(AtEnd())) {
      TRY(Byte());
    }
    return {};
  }

  // An error token doesn't stop the reading. The caller finds the errors in Done once the done
  // token has come.
  Result<> ReadError() {
    ServerError message = TRY(ReadServerMessage(*this));
    Debug("got ERROR %d %s", message.Number, message.Message);
    if (session.Logs(LogErrors)) {
      session.Log.Println(message.Message);
    }
    if (Done.Errors.size() == MaxErrors) {
      // The oldest goes, so GetError still finds the newest: the 101st error pushes out the first.
      Done.Errors.erase(Done.Errors.begin());
    }
    Done.Errors.push_back(std::move(message));
    return {};
  }

  Result<> ReadInfo() {
    const ServerError message = TRY(ReadServerMessage(*this));
    Debug("got INFO %d %s", message.Number, message.Message);
    if (session.Logs(LogMessages)) {
      session.Log.Println(message.Message);
    }
    return {};
  }

  Result<> ReadEnvChange() {
    // The changes get an input of their own, bounded by the token's length, so a broken one fails
    // there and can't run into the tokens that follow.
    Input changes(TRY(Take(TRY(Uint16()))));
    return ApplyChanges(changes, session);
  }

  Result<> ReadReturnValue() {
    constexpr size_t StatusUserTypeAndFlags = 7;
    TRY(Uint16());
    const std::string name = TRY(BVarChar());
    TRY(Skip(StatusUserTypeAndFlags));
    const TypeInfo type = TRY(ReadTypeInfo(*this));
    sql::Value value;
    TRY(ReadValue(type, *this, value));
    // The value has been read by now whether or not it is wanted, to reach the next token. A name
    // that passes has at least one character, which the substr below needs.
    if (name.empty() || outputs == nullptr || stopCause) {
      return {};
    }
    if (const Result<> assigned = outputs->Assign(std::string_view(name).substr(1), value); !assigned) {
      os::Print("scan error %v\n", assigned.Err());
      unassigned = assigned.Err();
    }
    return {};
  }

  template <class... Args>
  void Debug(text::FormatFor<Args...> format, const Args&... args) const {
    if (session.Logs(LogDebug)) {
      session.Log.Printf(format, args...);
    }
  }

  void LogRowCount(const pellow::Done& done) const {
    if (session.Logs(LogRows) && (done.Status & Done::Count) != 0) {
      session.Log.Printf("(%d row(s) affected)\n", done.RowCount);
    }
  }

  const Context ctx;
  Session& session;
  Outputs* const outputs;

  bool messageBegun = false;
  bool messageEnded = false;  ///< Its last packet has arrived.
  bool isOver = false;
  std::optional<Error> unassigned;

  std::optional<Error> stopCause;  ///< Why the server has been asked to stop, once it has.
  // Holds a limit only once stopCause is set.
  CancelScope confirmation;

  bool hasUnreadRow = false;
  std::string nulls;  ///< A bit for each column of the row, or nothing.
  sql::Values skipped;
};

ResponseReader::ResponseReader(const Context& ctx, Session& session, Outputs* outputs)
    : state(std::make_unique<State>(ctx, session, outputs)) {}

// May wait for the network: an unfinished answer is stopped first, and the server gets up to
// ConfirmationTimeout to confirm.
ResponseReader::~ResponseReader() {
  state->Close();
}

Result<Token> ResponseReader::Next() {
  return state->Next();
}

const std::shared_ptr<const Columns>& ResponseReader::Columns() const {
  return state->Columns;
}

// The last done token decides. Errors are found only after one that isn't within a procedure.
const Done& ResponseReader::Done() const {
  return state->IsInProc ? state->DoneInProc : state->Done;
}

int32_t ResponseReader::ReturnStatus() const {
  return state->ReturnStatus;
}

const std::string& ResponseReader::SSPI() const {
  return state->SSPI;
}

Result<> ResponseReader::ReadRow(std::span<sql::Value> row) {
  return state->ReadRow(row);
}

}  // namespace lumeris::pellow
