/*
 * Reads the session changes that the server reports in one token and stores them in the `Session`.
 * `ApplyChanges` loops over the records, each a type byte followed by data whose form depends on
 * the type. The records carry no length that it could skip by, so each branch that goes on must
 * consume its record to the last byte, values it has no use for included. Changes made before an
 * error stay in place.
 */
#include "pellow/env_changes.h"

#include "base/text/byte_order.h"
#include "base/text/numbers.h"
#include "pellow/errors.h"

namespace lumeris::pellow {
namespace {

// The numbers are the type bytes as sent, so they must not be renumbered.
enum class EnvChange : uint8_t {
  Database = 1,
  Language = 2,
  CharacterSet = 3,
  PacketSize = 4,
  SortingLocale = 5,
  ComparisonFlags = 6,
  Collation = 7,
  BeginTransaction = 8,
  CommitTransaction = 9,
  RollbackTransaction = 10,
  EnlistTransaction = 11,
  DefectTransaction = 12,
  MirroringPartner = 13,
  PromoteTransaction = 15,
  TransactionManagerAddress = 16,
  TransactionEnded = 17,
  ResetConnection = 18,
  UserInstance = 19,
  Routing = 20,
};

// The size arrives as decimal text, such as "4096", and not as a binary number.
Result<size_t> ReadPacketSize(Input& in) {
  const std::string written = TRY(in.BVarChar());
  const auto invalid = [&](const auto& reason) {
    return BrokenStream("Invalid Packet size value returned from server (%s): %s", written, reason);
  };
  const int64_t size = TRY_OR(text::ParseInt(written), invalid(error));
  // The limits are cast to signed for the comparison. Were `size` made unsigned instead, -1 would
  // turn into a huge number and be reported only by the upper limit. What passes fits both
  // `size_t` and the buffer.
  if (size < static_cast<int64_t>(TdsBuffer::SmallestPacket) || size > static_cast<int64_t>(TdsBuffer::LargestPacket)) {
    return invalid("value out of range");
  }
  return static_cast<size_t>(size);
}

Result<> ReadRouting(Input& in, Session& session) {
  constexpr uint8_t TCP = 0;
  // These two bytes aren't used, but have to be read to reach the protocol byte.
  TRY(in.Uint16());
  if (const uint8_t protocol = TRY(in.Byte()); protocol != TCP) {
    return BrokenStream("unknown protocol in routing: %d", protocol);
  }
  session.RoutedPort = TRY(in.Uint16());
  session.RoutedServer = TRY(in.UsVarChar());
  // Reads the two bytes that close the record; left alone, they would be taken for the type of the
  // next change.
  return in.Uint16().Status();
}

Result<> ReadBegunTransaction(Input& in, Session& session) {
  const std::string descriptor = TRY(in.BVarByte());
  // The identifier is read as one 64-bit number, so any other length is refused before the session
  // is touched.
  if (descriptor.size() != sizeof(session.Transaction)) {
    return BrokenStream("invalid size of transaction identifier: %d", descriptor.size());
  }
  session.Transaction = text::ReadLittleEndian<uint64_t>(descriptor);
  if (session.Logs(LogTransaction)) {
    session.Log.Printf("BEGIN TRANSACTION %x\n", session.Transaction);
  }
  // The second value is dropped, and `Status` passes on only whether it could be read.
  return in.BVarByte().Status();
}

Result<> ReadEndedTransaction(Input& in, Session& session, std::string_view how) {
  // Neither value is needed: the session still knows which transaction it was in.
  TRY(in.BVarByte());
  TRY(in.BVarByte());
  if (session.Logs(LogTransaction)) {
    session.Log.Printf("%s TRANSACTION %x\n", how, session.Transaction);
  }
  // Cleared after the log line, which prints the identifier of the transaction that ended. Zero
  // stands for no transaction from here on.
  session.Transaction = 0;
  return {};
}

}  // namespace

Result<> ApplyChanges(Input& in, Session& session) {
  while (!TRY(in.AtEnd())) {
    const uint8_t type = TRY(in.Byte());
    switch (static_cast<EnvChange>(type)) {
      case EnvChange::Database:
        // The new value comes first and is kept; the one after it is read only to reach the next
        // record.
        session.Database = TRY(in.BVarChar());
        TRY(in.BVarChar());
        break;
      case EnvChange::MirroringPartner:
        session.Partner = TRY(in.BVarChar());
        TRY(in.BVarChar());
        break;
      case EnvChange::Language:
      case EnvChange::CharacterSet:
      case EnvChange::SortingLocale:
      case EnvChange::ComparisonFlags:
        TRY(in.BVarChar());
        TRY(in.BVarChar());
        break;
      case EnvChange::PacketSize:
        // `ReadPacketSize` has checked the range by now, so the buffer is never resized to a
        // number that the server made up freely.
        session.Buffer.ResizeBuffer(TRY(ReadPacketSize(in)));
        TRY(in.BVarChar());
        break;
      case EnvChange::BeginTransaction:
        TRY(ReadBegunTransaction(in, session));
        break;
      case EnvChange::CommitTransaction:
        TRY(ReadEndedTransaction(in, session, "COMMIT"));
        break;
      case EnvChange::RollbackTransaction:
        TRY(ReadEndedTransaction(in, session, "ROLLBACK"));
        break;
      case EnvChange::Routing:
        TRY(ReadRouting(in, session));
        break;

      // Servers disagree about the form of the changes below, so those that follow one of them can't be found.
      case EnvChange::Collation: {
        constexpr uint8_t CollationSize = 5;
        // Only the size is checked. The collation itself stays unread in `in`, together with any
        // changes behind it.
        if (const uint8_t size = TRY(in.Byte()); size != CollationSize) {
          return BrokenStream("Invalid SQL Collation size value returned from server: %d", size);
        }
        return {};
      }
      case EnvChange::EnlistTransaction:
      case EnvChange::DefectTransaction:
      case EnvChange::PromoteTransaction:
      case EnvChange::TransactionManagerAddress:
      case EnvChange::TransactionEnded:
      case EnvChange::ResetConnection:
      case EnvChange::UserInstance:
        return {};
      default:
        // The length of an unknown record can't be told, so the rest of the token is given up with
        // a warning and the session goes on.
        session.Log.Printf("WARN: Unknown ENVCHANGE record detected with type id = %d", type);
        return {};
    }
  }
  return {};
}

}  // namespace lumeris::pellow
