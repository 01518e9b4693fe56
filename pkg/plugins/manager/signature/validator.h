#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>

#include "pkg/infra/log/log.h"
#include "pkg/plugins/config/config.h"
#include "pkg/plugins/plugin.h"

namespace lumeris::plugins::signature {

/// What a plug-in's files say about who made it.
struct Signature {
  SignatureStatus Status;
  SignatureType Type;
  std::string SigningOrg;
  /// Relative to the plug-in's folder; absent unless it is valid.
  std::optional<std::set<std::string, std::less<>>> Files;
};

/// Reads the files of a plug-in that is being loaded. After an error it isn't loaded.
using Calculator = std::function<Result<Signature>(const Plugin&)>;

/// Decides by their signatures which plug-ins may be loaded.
class Validator {
 public:
  explicit Validator(const config::Cfg& cfg) : cfg(cfg) {}

  /// Fails with a `SignatureError`. A plug-in inside another's folder takes over the signature of that one.
  Result<> Validate(Plugin& plugin) const;

 private:
  bool CanLoadPlugin(const Plugin& plugin) const;

  const config::Cfg& cfg;
  const log::Logger logger = log::New("plugin.signature.validator");
};

}  // namespace lumeris::plugins::signature
