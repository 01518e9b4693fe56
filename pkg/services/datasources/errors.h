#pragma once

#include <string>

namespace lumeris::datasources {

/// What a plug-in that keeps secrets has to say about a failure, in words that may be shown to users. Recognise it with
/// `error.As<ErrDatasourceSecretsPluginUserFriendly>()`.
struct ErrDatasourceSecretsPluginUserFriendly {
  std::string Err;

  std::string Text() const { return Err; }
};

}  // namespace lumeris::datasources
