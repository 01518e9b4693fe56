#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/sql/value.h"
#include "pellow/errors.h"
#include "pellow/session.h"
#include "pellow/type_info.h"

namespace lumeris::pellow {

struct ColumnStruct {
  uint32_t UserType = 0;
  uint16_t Flags = 0;
  std::string ColName;
  TypeInfo Type;

  bool IsNullable() const { return (Flags & 1U) != 0; }
};
using Columns = std::vector<ColumnStruct>;

/// The end of a statement, or of one within a procedure.
struct Done {
  enum Bit : uint16_t {
    More = 0x1,
    Error = 0x2,
    InTransaction = 0x4,
    Count = 0x10,
    Attention = 0x20,
    ServerError = 0x100
  };

  uint16_t Status = 0;
  uint16_t CurCmd = 0;
  uint64_t RowCount = 0;
  std::vector<pellow::ServerError> Errors;

  bool IsError() const { return (Status & Bit::Error) != 0 || !Errors.empty(); }
  /// The last of the errors.
  lumeris::Error GetError() const;
};

enum class Token : uint8_t { End, Columns, Row, Done, DoneInProc, ReturnStatus, Order, LoginAck, SSPI };

/// Takes the values that a procedure returns.
class Outputs {
 public:
  virtual ~Outputs() = default;

  /// `name` is without its "@".
  virtual Result<> Assign(std::string_view name, const sql::Value& value) = 0;
};

/// Reads the answer to one request on the caller's thread, and keeps the session up to date meanwhile.
///
/// When the context ends, or the connection's own time limit passes, the server is asked to stop. What it still sends
/// is dropped until it has confirmed, and then `Next` returns the error that caused it.
class ResponseReader {
 public:
  /// `outputs` may be null.
  ResponseReader(const Context& ctx, Session& session, Outputs* outputs = nullptr);
  ResponseReader(const ResponseReader&) = delete;
  ResponseReader& operator=(const ResponseReader&) = delete;
  ~ResponseReader();

  /// The next token; `Token::End` once the answer is over. Rows that nobody read are skipped.
  Result<Token> Next();

  // What the last token brought.
  const std::shared_ptr<const pellow::Columns>& Columns() const;  ///< Null where there is no metadata.
  const pellow::Done& Done() const;                               ///< Of `Token::Done` and `Token::DoneInProc`.
  int32_t ReturnStatus() const;
  const std::string& SSPI() const;

  /// One value for each column, right after `Token::Row`.
  Result<> ReadRow(std::span<sql::Value> row);

 private:
  class State;
  std::unique_ptr<State> state;
};

}  // namespace lumeris::pellow
