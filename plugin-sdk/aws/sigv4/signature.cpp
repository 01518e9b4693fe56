/*
 * Computes the signature of a request and writes it into the request's header. `Sign` first puts
 * query, host and header fields into their final form in the request itself, then derives the
 * canonical request, the text to sign and the signature, each from the one before. No state is
 * kept. Order matters: a field set after `CanonicalHeader` is built isn't covered by the
 * signature.
 */
#include "plugin-sdk/aws/sigv4/signature.h"

#include <algorithm>
#include <map>
#include <vector>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/text/strings.h"
#include "base/url/strict_escape.h"

namespace lumeris::sigv4 {
namespace {

constexpr std::string_view Algorithm = "AWS4-HMAC-SHA256";
constexpr std::string_view Terminator = "aws4_request";

/// The path as it is sent, escaped once more; S3 alone expects it escaped only once.
std::string CanonicalPath(const url::URL& url, std::string_view service) {
  // For "/a%20b", S3 gets the decoded "/a b" escaped to "/a%20b"; other services get the escaped
  // form escaped again, "/a%2520b".
  return url.Path.empty() ? "/" : url::StrictEscapePath(service == "s3" ? url.Path : url.EscapedPath());
}

// Unescaping first makes different spellings equal: "+" and "%20" both end as "%20", "%2a" as
// "%2A". A name without "=" gets an empty value, and repeated names are kept.
Result<std::string> CanonicalQuery(std::string_view query) {
  std::vector<std::pair<std::string, std::string>> pairs;
  for (const std::string& pair : text::FieldsBy(query, "&")) {
    const text::Halves halves = text::Cut(pair, "=");
    const std::string name = TRY(url::QueryUnescape(halves.Before));
    const std::string value = TRY(url::QueryUnescape(halves.After));
    pairs.emplace_back(url::StrictEscape(name), url::StrictEscape(value));
  }
  // Sorts pairs, not joined texts: "a" must come before "a-b", but "a-b=1" would sort before "a="
  // because "-" precedes "=".
  std::ranges::sort(pairs);
  return text::Join(pairs, "&", [](const auto& pair) { return pair.first + "=" + pair.second; });
}

// Drops the scheme's default port: "a.test:443" over https becomes "a.test", while "a.test:8443"
// stays.
std::string CanonicalHost(const http::Request& request) {
  const std::string_view host = request.Host.empty() ? request.URL.Host : request.Host;
  return std::string(text::TrimSuffix(host, request.URL.Scheme == "https" ? ":443" : ":80"));
}

// The map sorts the lower-cased names and gathers repeated fields under one, so `Names` and
// `Lines` list the same fields in the same order. Runs of blanks in a value shrink to one space.
struct CanonicalHeader {
  explicit CanonicalHeader(const http::Request& request) {
    std::map<std::string, std::vector<std::string>> fields;
    for (const http::Header::Field& field : request.Header) {
      fields[text::AsciiLower(field.Name)].push_back(text::Join(text::FieldsBy(field.Value, " \t"), " "));
    }
    // Replaces a "Host" field from the loop. `request.Host` must already be in its final form.
    fields["host"] = {request.Host};

    Names = text::Join(fields, ";", [](const auto& field) { return field.first; });
    for (const auto& [name, values] : fields) {
      Lines += text::Concat(name, ":", text::Join(values, ","), "\n");
    }
  }

  std::string Names;
  std::string Lines;
};

// These get the hash as a header field too; for the others it stands in the canonical request
// alone.
bool WantsPayloadHash(std::string_view service) {
  return service == "s3" || service == "s3-object-lambda" || service == "glacier" || service == "aoss";
}

// Each step's raw digest is the key of the next. The last step is the text to sign, and its
// digest, in hex, is the signature.
std::string Signature(std::string_view secretKey, std::initializer_list<std::string_view> steps) {
  std::string key = text::Concat("AWS4", secretKey);
  for (const std::string_view step : steps) {
    key = crypto::Hmac(crypto::Algorithm::Sha256, key, step);
  }
  return crypto::HexEncode(key);
}

}  // namespace

Result<SignedTexts> Sign(http::Request& request, std::string_view body, const Credentials& credentials,
                         const Scope& scope) {
  // Both come from the same instant in UTC, so the day in the scope agrees with "X-Amz-Date":
  // 14:36 at +02:00 gives "20150830" and "20150830T123600Z".
  const std::string day = scope.At.UTC().Format("%Y%m%d");
  const std::string instant = scope.At.UTC().Format("%Y%m%dT%H%M%SZ");
  const std::string payloadHash = crypto::Sha256Hex(body);

  // The one step that can fail comes before any change, so a bad query leaves the request as it
  // was.
  request.URL.RawQuery = TRY(CanonicalQuery(request.URL.RawQuery));
  request.Host = CanonicalHost(request);
  // An earlier signature would otherwise be signed along and then overwritten.
  request.Header.Del("Authorization");
  request.Header.Set("X-Amz-Date", instant);
  if (!credentials.SessionToken.empty()) {
    request.Header.Set("X-Amz-Security-Token", credentials.SessionToken);
  }
  if (WantsPayloadHash(scope.Service)) {
    request.Header.Set("X-Amz-Content-Sha256", payloadHash);
  }

  const CanonicalHeader header(request);
  const std::string scopeText = text::Join({day, scope.Region, scope.Service, Terminator}, "/");
  SignedTexts texts;
  // `header.Lines` ends in a line break of its own, so joining leaves the empty line that the
  // format wants before the names.
  texts.CanonicalRequest = text::Join({request.Method, CanonicalPath(request.URL, scope.Service), request.URL.RawQuery,
                                       header.Lines, header.Names, payloadHash},
                                      "\n");
  texts.StringToSign = text::Join({Algorithm, instant, scopeText, crypto::Sha256Hex(texts.CanonicalRequest)}, "\n");

  const std::string signature =
      Signature(credentials.SecretKey, {day, scope.Region, scope.Service, Terminator, texts.StringToSign});
  request.Header.Set("Authorization", text::Format("%s Credential=%s/%s, SignedHeaders=%s, Signature=%s", Algorithm,
                                                   credentials.AccessKey, scopeText, header.Names, signature));
  return texts;
}

}  // namespace lumeris::sigv4
