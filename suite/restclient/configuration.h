#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/http/client.h"
#include "base/records/records.h"

namespace lumeris::restclient {

/// A format of bodies beside JSON.
struct BodyFormat {
  Result<std::string> (*Encode)(records::ConstRef value) = nullptr;
  Result<> (*Decode)(std::string_view text, records::Ref target) = nullptr;
};

/// It lies in a source file of its own, so that a program without an XML reader can do without it.
extern const BodyFormat XML;

struct ServerVariable {
  std::string Description;
  std::string DefaultValue;
  std::vector<std::string> EnumValues;  ///< Empty: any value.
};

struct ServerConfiguration {
  std::string Url;  ///< With a "{name}" for each variable.
  std::string Description;
  std::map<std::string, ServerVariable, std::less<>> Variables;
};

/// The settings of one client. Finish them before its first call.
struct Configuration {
  /// Scheme, host and path that stand before the path of each operation, without "/" at the end.
  std::string BasePath{};
  /// When not empty, these replace the host with its port, and the scheme, of each request.
  std::string Host{};
  std::string Scheme{};
  /// Added to the header of each request.
  std::map<std::string, std::string> DefaultHeader{};
  std::string UserAgent = "OpenAPI-Generator/1.0.0/go";
  http::Client HTTPClient{};

  /// `&restclient::XML`, or null: then bodies in XML are of an undefined type.
  const BodyFormat* XML = nullptr;
  /// Whether an empty answer leaves the result as it is. Otherwise it fails like any answer that can't be read.
  bool AllowsEmptyAnswers = false;

  /// For `ServerUrl`.
  std::vector<ServerConfiguration> Servers{};
};

/// The settings of the sign-on server's own API, whose `BasePath` the caller replaces: it allows empty answers, reads
/// XML, and has the template of the server's address.
Configuration NewConfiguration();

/// The address of one of the configured servers, with the given values or else the defaults in place of its variables.
Result<std::string> ServerUrl(const Configuration& configuration, int index,
                              const std::map<std::string, std::string, std::less<>>& variables);

}  // namespace lumeris::restclient
