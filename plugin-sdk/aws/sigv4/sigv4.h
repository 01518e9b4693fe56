#pragma once

#include <string>

#include "base/http/round_tripper.h"
#include "plugin-sdk/backend/httpclient/secret_headers.h"

namespace lumeris::logging {
class Logger;
}

/// Signs outgoing requests with AWS Signature Version 4.
namespace lumeris::sigv4 {

struct Config {
  /// Where the credentials come from: a name that `awsds::ToAuthType` knows.
  std::string AuthType;
  std::string Profile;  ///< For "credentials".
  std::string Service;
  std::string AccessKey;  ///< These three are for "keys".
  std::string SecretKey;
  std::string SessionToken;
  /// When given, the credentials above only serve to assume this role.
  std::string AssumeRoleARN;
  std::string ExternalID;  ///< Carried, but not sent.
  std::string Region;
};

struct Opts {
  /// Logs each request before and after signing, and the texts that were signed, at debug level and without secrets.
  bool VerboseMode = false;
  /// Their values are masked in what is logged.
  backend::httpclient::SecretHeaders SecretHeaders{};
  /// The SDK's default logger when null. Must outlive the round tripper.
  const logging::Logger* Log = nullptr;
};

/// A round tripper that signs the method, URL and body of each request, for which it holds the body in memory. The
/// request's own header fields go along unsigned, unless the signature needs their place. A null `next` is the
/// process's shared transport.
///
/// Fails only for an unknown auth type. One that the operator does not allow (see `awsds::AuthSettings`), or
/// credentials that can't be had, fail each request. Equal configurations share their credentials for the life of the
/// process.
Result<http::Sender> New(Config config, http::Sender next, Opts opts = {});

}  // namespace lumeris::sigv4
