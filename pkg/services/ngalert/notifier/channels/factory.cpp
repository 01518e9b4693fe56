/*
 * Finds the function that builds a kind of contact point by its lowercased type, reads secrets
 * with the plain setting as the fallback, and gives a trial the first failure that it is told of.
 */
#include "pkg/services/ngalert/notifier/channels/factory.h"

#include <map>

#include "base/text/strings.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"

namespace lumeris::ngalert::channels {

std::string FactoryConfig::GetSecret(const std::string& key) const {
  return DecryptFunc(Config.SecureSettings, key, Config.Settings.Get(key).MustString());
}

void ReportToTrial(const Context& ctx, const Error& failure) {
  // A later failure doesn't replace the first; without a trial in the context nothing is kept.
  if (std::optional<Error>* const* first = ctx.Value(TrialFailure); first != nullptr && !**first) {
    **first = failure;
  }
}

FactoryFunc Factory(std::string_view type) {
  // Built once, on the first call, so later calls only read it.
  static const auto kindFactories = [] {
    std::map<std::string, FactoryFunc, std::less<>> factories;
    for (const Kind& kind : Kinds()) {
      factories.emplace(text::AsciiLower(kind.Plugin.Type), kind.Factory);
    }
    return factories;
  }();
  const auto found = kindFactories.find(text::AsciiLower(type));
  return found != kindFactories.end() ? found->second : nullptr;
}

}  // namespace lumeris::ngalert::channels
