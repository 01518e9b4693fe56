#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lumeris::pellow::testkit {

/// One parameter of a call, as it was sent.
struct Parameter {
  std::string Name;                  ///< With its "@".
  uint8_t Status = 0;                ///< 1: it is also an output.
  std::string Type;                  ///< The whole TYPE_INFO; of a table all up to the end of the rows.
  std::optional<std::string> Value;  ///< The bytes of the value without lengths and chunks; nothing for null.

  /// For comparisons: "@p1 bigint = 7", "@name nvarchar(3) = Ann", "@at datetime2(7) = null", "@pairs dbo.pairs
  /// (bigint, nvarchar(max)) = (1, a), (2, null)". Binaries are in hexadecimal; dates and times are written as `Cell`
  /// takes them.
  std::string Text;
};

enum class RequestKind : uint8_t { Batch = 1, Call = 3, Attention = 6, BulkLoad = 7, Transaction = 14 };

struct Request {
  RequestKind Kind{};
  bool Reset = false;        ///< It resets the session first.
  uint64_t Transaction = 0;  ///< The descriptor that it runs under.
  std::string Notification;  ///< The data of the header that asks for query notifications.

  /// What the request is about: the text of a batch or of the statement of sp_executesql, the name of another
  /// procedure; "attention", "bulk load"; "begin transaction N" with the number of the isolation level, "commit",
  /// "rollback".
  std::string Text;
  /// Of a call. Those of sp_executesql begin with the statement and the declarations.
  std::vector<Parameter> Parameters;
  std::string Body;  ///< All bytes after the headers.
};

/// Reads the message of a request. Throws where it isn't as TDS wants it, as does `ReadLogin`.
Request ReadRequest(RequestKind kind, bool reset, std::string_view message);

struct Login {
  uint8_t AskedEncryption = 0;  ///< What the client's pre-login asked for.
  std::string AskedInstance;
  bool Encrypted = false;  ///< Whether the login itself came through TLS.

  uint32_t TDSVersion = 0;
  uint32_t PacketSize = 0;
  uint8_t OptionFlags2 = 0;
  uint8_t TypeFlags = 0;
  std::string HostName;
  std::string UserName;
  std::string Password;
  std::string AppName;
  std::string ServerName;
  std::string Database;
  std::string SSPI;
  std::string Message;  ///< The whole record.
};

/// Reads a LOGIN7 record. Nothing is known of the pre-login and the encryption here.
Login ReadLogin(std::string_view message);

}  // namespace lumeris::pellow::testkit
