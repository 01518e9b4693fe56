#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/http/client.h"
#include "base/records/records.h"
#include "suite/linelog/line_writer.h"

namespace lumeris::ujrw {

/// An Ardentix server and how to sign in there.
struct UjrwInfo {
  std::string Url;  ///< Without "/" at its end.
  std::string Username{};
  std::string Password{};
  std::optional<std::string> Token{};  ///< Wins over name and password.
};

/// A storage system that a server monitors.
struct Ujrw {
  std::string HostName;
  std::string InstanceName;
  std::string StorageSerialNumber;
};
RECORD(Ujrw);

struct UjrwList {
  std::vector<Ujrw> Items;
};
RECORD(UjrwList);

struct OstrelQueryData {
  std::string Signature;
};
RECORD(OstrelQueryData);

struct OstrelQueryStatus {
  int64_t Matched = 0;
};
RECORD(OstrelQueryStatus);

struct OstrelQueryResult {
  std::vector<OstrelQueryData> Objects;
  OstrelQueryStatus Status;

  /// The signature of the object that the query matched, or "" when it was not exactly one.
  std::string OnlySignature() const { return Status.Matched == 1 && !Objects.empty() ? Objects[0].Signature : ""; }
};
RECORD(OstrelQueryResult);

/// The address of a server as logs and answers show it: to the letter, unless it holds a password.
std::string ShownURL(const std::string& url);

/// Asks one Ardentix server. A small value; client and log outlive it. Each failure is a `CodedError` with code 500,
/// and logged unless the caller has left.
class UjrwExecutor {
 public:
  UjrwExecutor(const http::Client& client, const linelog::LineWriter& log, UjrwInfo server)
      : client(&client), log(&log), server(std::move(server)) {}

  const std::string& Url() const { return server.Url; }

  Result<UjrwList> GetStorageList(const Context& ctx) const;

  /// `body` is one that ostrel_query.h makes.
  Result<OstrelQueryResult> ExecuteOstrelQuery(const Context& ctx, std::string_view body) const;

 private:
  /// Gets the address, or posts the body there.
  Result<std::string> Access(const Context& ctx, const std::string& url, std::string_view body = {}) const;
  /// The answer's body. Only status 200 is a success.
  Result<std::string> Exchange(const Context& ctx, const std::string& url, std::string_view body) const;
  std::string GenerateAuth() const;

  const http::Client* client;
  const linelog::LineWriter* log;
  UjrwInfo server;
};

/// Where a launch leads: an object and the server that manages it.
struct UjrwLaunchInfo {
  UjrwExecutor Ujrw;
  std::string Object;  ///< The serial number of a storage system, or the signature of anything else.
};

}  // namespace lumeris::ujrw
