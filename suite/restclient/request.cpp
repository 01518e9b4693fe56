/*
 * Turns the parts of a request into one that can be sent, and the body of an answer into a value.
 * `PrepareRequest` encodes the body or form first, since that may settle the content type, then
 * builds the address, and last adds headers and credentials. `Decode` goes the other way and uses
 * the same tests for JSON and XML as the encoding does. The remaining functions choose media types
 * and write parameters as text.
 */
#include "suite/restclient/request.h"

#include <algorithm>

#include "base/http/content/sniff.h"
#include "base/http/multipart/writer.h"
#include "base/json/json.h"
#include "base/oauth2/client.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "suite/restclient/client.h"

namespace lumeris::restclient {
namespace {

constexpr std::string_view JSONType = "application/json";

/// Whether a content type names JSON anywhere: "application/json", "text/json" or "application/vnd.x+json".
bool NamesJSON(std::string_view contentType) {
  const std::string lower = text::AsciiLower(contentType);
  for (const std::string_view kind : {"application/", "text/"}) {
    // A later occurrence may match where an earlier one didn't, so the search goes on one
    // character further.
    for (size_t at = lower.find(kind); at != std::string::npos; at = lower.find(kind, at + 1)) {
      std::string_view subtype = std::string_view(lower).substr(at + kind.size());
      // A vendor type needs at least one character between "vnd." and "+json", and both must come
      // before a ";". So "application/vnd.a+b+json" counts as JSON, while "application/vnd.+json",
      // "application/vnd.a;b+json" and "application/problem+json" don't.
      if (subtype.starts_with("json") ||
          (text::ConsumePrefix(subtype, "vnd.") && text::Cut(subtype, ";").Before.find("+json", 1) != lower.npos)) {
        return true;
      }
    }
  }
  return false;
}

// Looks for the two plain names anywhere, in any case. A type such as "application/vnd.x+xml" is
// not taken for XML.
bool NamesXML(std::string_view contentType) {
  const std::string lower = text::AsciiLower(contentType);
  return lower.contains("application/xml") || lower.contains("text/xml");
}

/// Whether the type is in a list of media types with commas between them.
bool Contains(std::string_view list, std::string_view type) {
  // Entries are compared whole, without the spaces around them and without regard to case. One
  // with a parameter, such as "application/json; charset=utf-8", doesn't equal "application/json".
  return std::ranges::any_of(text::SplitViews(list, ","), [&](std::string_view entry) {
    return text::AsciiEqualFold(text::TrimSpace(entry), type);
  });
}

Result<> AddFiles(http::multipart::Writer& form, std::string_view field, std::span<const std::string> paths) {
  for (const std::string& path : paths) {
    const std::string content = TRY(os::ReadFile(path));
    // Only the last element of the path is sent as the file's name: "x/y.txt" goes out as "y.txt".
    TRY(form.BeginFile(field, path::Base(path)));
    TRY(form.Write(content));
  }
  return {};
}

/// The body of a multipart form, whose type goes into the header.
Result<std::string> EncodeMultipart(RequestParts& parts) {
  io::StringWriter body;
  http::multipart::Writer form(body);
  for (const auto& [name, values] : parts.Form) {
    if (name.starts_with('@')) {
      TRY(AddFiles(form, name.substr(1), values));
      continue;
    }
    for (const std::string& value : values) {
      TRY(form.WriteField(name, value));
    }
  }
  if (!parts.FileBytes.empty() && !parts.FileName.empty()) {
    TRY(form.BeginFile(parts.FormFileName, path::Base(parts.FileName)));
    TRY(form.Write(parts.FileBytes));
  }
  // Closing writes the final boundary, so it has to come before the text is taken. The header must
  // name the same boundary, which is why the writer's type replaces the one the caller set.
  TRY(form.Close());
  parts.Header.Set("Content-Type", form.FormDataContentType());
  return std::move(body.Text);
}

// Returns nothing when there is neither a body nor a form to send. A body and a form exclude each
// other, and having both is an error.
Result<std::optional<std::string>> EncodeBody(const Configuration& configuration, RequestParts& parts) {
  std::optional<std::string> body;
  if (parts.Body.IsPresent()) {
    if (parts.Header.Get("Content-Type").empty()) {
      parts.Header.Set("Content-Type", parts.Body.DetectContentType());
    }
    body = TRY(parts.Body.Encode(parts.Header.Get("Content-Type"), configuration.XML));
  }
  // Read only now, because the step above may have set it.
  const std::string_view contentType = parts.Header.Get("Content-Type");
  // A file with both name and content makes a multipart form whatever the content type says.
  if ((contentType.starts_with("multipart/form-data") && !parts.Form.empty()) ||
      (!parts.FileBytes.empty() && !parts.FileName.empty())) {
    if (body) {
      return errors::New("Cannot specify postBody and multipart form at the same time.");
    }
    return TRY(EncodeMultipart(parts));
  }
  if (contentType.starts_with("application/x-www-form-urlencoded") && !parts.Form.empty()) {
    if (body) {
      return errors::New("Cannot specify postBody and x-www-form-urlencoded form at the same time.");
    }
    return parts.Form.Encode();
  }
  return body;
}

// The order decides who wins: basic credentials overwrite what the token source has set, and the
// access token is then added as a second value. A source that can't give a token fails the whole
// request.
Result<> AddCredentials(const Context& ctx, http::Request& request) {
  if (const auto* source = ctx.Value(ContextOAuth2)) {
    request.Header.Set("Authorization", TRY((*source)->Token(ctx)).Authorization());
  }
  if (const auto* credentials = ctx.Value(ContextBasicAuth)) {
    request.SetBasicAuth(credentials->Username, credentials->Password);
  }
  if (const auto* token = ctx.Value(ContextAccessToken)) {
    request.Header.Add("Authorization", "Bearer " + *token);
  }
  return {};
}

}  // namespace

// Call it only when `IsPresent` holds, because without a stream the described value is read. The
// content of a stream plays no part; bytes are judged by how they begin, so a PNG signature gives
// "image/png".
std::string_view BodyValue::DetectContentType() const {
  using enum records::Kind;
  if (stream != nullptr) {
    return "application/json; charset=utf-8";
  }
  switch (value.type->kind) {
    case Bytes:
      return http::DetectContentType(AsText(*static_cast<const lumeris::Bytes*>(value.value)));
    case Record:
    case Map:
    case Optional:
    case Array:
    case List:
    case Opaque:
      return "application/json; charset=utf-8";
    default:
      return "text/plain; charset=utf-8";
  }
}

Result<std::string> BodyValue::Encode(std::string_view contentType, const BodyFormat* xml) const {
  std::string body;
  if (stream != nullptr) {
    body = TRY(io::ReadAll(*stream));
  } else {
    // An optional that holds something is looked into, so that an optional text goes out plain and
    // not as a quoted JSON string.
    const bool holdsValue = value.type->kind == records::Kind::Optional && value.type->length(value.value) > 0;
    const records::ConstRef plain =
        holdsValue ? records::ConstRef(value.type->element(), value.type->at(value.value, 0)) : value;
    if (plain.type->kind == records::Kind::Text) {
      body = *static_cast<const std::string*>(plain.value);
    } else if (plain.type->kind == records::Kind::Bytes) {
      body = AsText(*static_cast<const Bytes*>(plain.value));
    } else if (NamesJSON(contentType)) {
      body = TRY(json::Marshal(value)) + "\n";
    } else if (xml != nullptr && NamesXML(contentType)) {
      body = TRY(xml->Encode(value));
    }
  }
  // Still empty means either that no format fits the content type or that the text, bytes or
  // stream had nothing in it. Both give the same message.
  if (body.empty()) {
    return errors::Format("Invalid body type %s\n", contentType);
  }
  return body;
}

Result<http::Request> PrepareRequest(const Context& ctx, const Configuration& configuration, RequestParts parts) {
  // Must come before the header is moved into the request below, since encoding may set
  // "Content-Type" in it.
  std::optional<std::string> body = TRY(EncodeBody(configuration, parts));
  http::Request request = TRY(http::NewRequest(ctx, parts.Method, parts.Url));
  if (!configuration.Host.empty()) {
    request.URL.Host = configuration.Host;
  }
  if (!configuration.Scheme.empty()) {
    request.URL.Scheme = configuration.Scheme;
  }
  // The address's own parameters are kept and come first under a shared name; encoding then sorts
  // by name. "?z=1&a=2" with a = "3 4" becomes "a=2&a=3+4&z=1".
  url::Values query = request.URL.Query();
  for (const auto& [name, values] : parts.Query) {
    for (const std::string& value : values) {
      query.Add(name, value);
    }
  }
  request.URL.RawQuery = query.Encode();
  if (body) {
    request.SetBody(*std::move(body));
  }
  // This replaces the request's header as a whole, so whatever adds to it has to follow.
  request.Header = std::move(parts.Header);
  request.Header.Add("User-Agent", configuration.UserAgent);
  TRY(AddCredentials(ctx, request));
  for (const auto& [name, value] : configuration.DefaultHeader) {
    // Added beside values that are already there, not in their place.
    request.Header.Add(name, value);
  }
  return request;
}

Result<> Decode(const Configuration& configuration, records::Ref target, std::string_view body,
                std::string_view contentType) {
  // Checked before the type of target and content, so an allowed empty answer succeeds even with a
  // content type that can't be read.
  if (body.empty() && configuration.AllowsEmptyAnswers) {
    return {};
  }
  if (target.type->kind == records::Kind::Text) {
    *static_cast<std::string*>(target.value) = body;
    return {};
  }
  if (configuration.XML != nullptr && NamesXML(contentType)) {
    return configuration.XML->Decode(body, target);
  }
  if (NamesJSON(contentType)) {
    return json::Unmarshal(body, target);
  }
  return errors::New("undefined response type");
}

std::string_view SelectHeaderAccept(std::string_view list) {
  return Contains(list, JSONType) ? JSONType : list;
}

std::string_view SelectHeaderContentType(std::string_view list) {
  // The result is a view into the list when JSON isn't in it, so the list has to outlive it.
  return Contains(list, JSONType) ? JSONType : text::Cut(list, ",").Before;
}

std::string ParameterToString(const text::Arg& value, std::string_view collectionFormat) {
  // A time is written in RFC 3339 whatever the collection format is.
  if (const Time* time = value.As<Time>()) {
    return time->Format(layouts::RFC3339);
  }
  std::string text = text::ToString(value);
  // Only a list goes on to lose its brackets; a text such as "[a b]" stays as it is.
  if (value.GetKind() != text::Arg::Kind::List) {
    return text;
  }
  constexpr std::pair<std::string_view, std::string_view> Separators[] = {
      {"csv", ","}, {"ssv", " "}, {"tsv", "\t"}, {"pipes", "|"}};
  const auto* found = std::ranges::find(Separators, collectionFormat, [](const auto& pair) { return pair.first; });
  const std::string_view separator = found != std::end(Separators) ? found->second : "";
  // A list is written as "[1 2 3]". With "csv" the spaces become commas, giving "[1,2,3]", and
  // trimming leaves "1,2,3".
  return std::string(text::Trim(text::ReplaceAll(text, " ", separator), "[]"));
}

}  // namespace lumeris::restclient
