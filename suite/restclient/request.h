#pragma once

// How the requests of a REST client are made, and their answers read. Operations go through client.h.

#include <string>
#include <string_view>

#include "suite/restclient/configuration.h"

namespace lumeris::restclient {

/// What a request carries: nothing, any described value, or a stream, which is read to its end. It owns none of them.
class BodyValue {
 public:
  BodyValue() = default;
  BodyValue(io::Reader& stream) : stream(&stream) {}
  template <class T>
    requires(!std::is_base_of_v<io::Reader, T>)
  BodyValue(const T& value) : value(records::ConstRef::To(value)) {}

  bool IsPresent() const { return value.type != nullptr || stream != nullptr; }

  /// The type to announce when the caller names none.
  std::string_view DetectContentType() const;

  /// Texts, bytes and streams as they are, anything else as the content type says. Never empty: that is a failure.
  Result<std::string> Encode(std::string_view contentType, const BodyFormat* xml) const;

 private:
  records::ConstRef value;
  io::Reader* stream = nullptr;
};

struct RequestParts {
  std::string_view Method;
  std::string Url;
  BodyValue Body{};
  http::Header Header{};
  url::Values Query{};
  /// Sent as the "Content-Type" says. In a multipart form, a name that begins with "@" attaches the files whose paths
  /// are its values.
  url::Values Form{};
  /// One more file for a multipart form, which needs a name and content.
  std::string FormFileName{};  ///< Of the field.
  std::string FileName{};
  std::string FileBytes{};
};

/// A request that is bound to the context and carries its credentials.
Result<http::Request> PrepareRequest(const Context& ctx, const Configuration& configuration, RequestParts parts);

/// Reads the body of an answer. A text takes it as it is.
Result<> Decode(const Configuration& configuration, records::Ref target, std::string_view body,
                std::string_view contentType);

/// Of a list of media types with commas between them: "application/json" when that is among them, or else all.
std::string_view SelectHeaderAccept(std::string_view list);
/// "application/json" when that is among them, or else the first.
std::string_view SelectHeaderContentType(std::string_view list);

/// A parameter as a text. The items of a list have a comma between them in the format "csv", a space in "ssv", a tab in
/// "tsv", "|" in "pipes", and nothing in any other.
std::string ParameterToString(const text::Arg& value, std::string_view collectionFormat = {});

}  // namespace lumeris::restclient
