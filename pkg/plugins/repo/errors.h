#pragma once

#include <string>

/// Why the repository gives no archive. Each is the payload of an error.
namespace lumeris::plugins::repo {

/// The repository's own refusal.
struct Response4xxError {
  std::string Message;  ///< May be empty.
  int StatusCode = 0;
  std::string SystemInfo;  ///< The system that asked: "Lumeris v9.1.0 linux-amd64".

  std::string Text() const;
};

struct ErrVersionUnsupported {
  std::string PluginID;
  std::string RequestedVersion;
  std::string SystemInfo;

  std::string Text() const;
};

struct ErrVersionNotFound {
  std::string PluginID;
  std::string RequestedVersion;
  std::string SystemInfo;

  std::string Text() const;
};

}  // namespace lumeris::plugins::repo
