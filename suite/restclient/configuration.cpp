/*
 * Provides the default settings and fills in the address template of a configured server. Both
 * work on the same `Servers` list: the variables set up by the first are what the second looks up,
 * checks and puts into the template.
 */
#include "suite/restclient/configuration.h"

#include <algorithm>

#include "base/text/strings.h"

namespace lumeris::restclient {

Configuration NewConfiguration() {
  constexpr std::string_view NoDescription = "No description provided";
  const auto variable = [&](std::string_view value, std::vector<std::string> allowed = {}) {
    return ServerVariable{std::string(NoDescription), std::string(value), std::move(allowed)};
  };
  return {.BasePath = "https://localhost/portal",
          .XML = &XML,
          .AllowsEmptyAnswers = true,
          .Servers = {{.Url = "{scheme}://{hostname}:{port}/{contextPath}",
                       .Description = std::string(NoDescription),
                       .Variables = {{"scheme", variable("https", {"https", "http"})},
                                     {"hostname", variable("localhost")},
                                     {"port", variable("443", {"443", "80"})},
                                     {"contextPath", variable("/portal")}}}}};
}

Result<std::string> ServerUrl(const Configuration& configuration, int index,
                              const std::map<std::string, std::string, std::less<>>& variables) {
  const auto& servers = configuration.Servers;
  if (index < 0 || static_cast<size_t>(index) >= servers.size()) {
    // The size is made signed before 1 is taken off, so an empty list reports -1 instead of a huge
    // number. With one server, index 1 gives "Index 1 out of range 0".
    return errors::Format("Index %v out of range %v", index, static_cast<int64_t>(servers.size()) - 1);
  }
  std::string url = servers[static_cast<size_t>(index)].Url;
  for (const auto& [name, variable] : servers[static_cast<size_t>(index)].Variables) {
    const auto given = variables.find(name);
    const std::string& value = given != variables.end() ? given->second : variable.DefaultValue;
    const auto& allowed = variable.EnumValues;
    // Only a given value is checked against the list; a default is used as it stands. A given name
    // that the server doesn't have is not looked up, so it has no effect.
    if (given != variables.end() && !allowed.empty() && std::ranges::find(allowed, value) == allowed.end()) {
      return errors::Format("The variable %s in the server URL has invalid value %v. Must be %v", name, value, allowed);
    }
    url = text::ReplaceAll(url, text::Concat("{", name, "}"), value);
  }
  return url;
}

}  // namespace lumeris::restclient
