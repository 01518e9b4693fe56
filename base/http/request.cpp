#include "base/http/request.h"

#include "base/crypto/encoding.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

constexpr std::string_view BasicScheme = "Basic ";

/// Reads bytes that every attempt to send a request shares.
class SharedBytesReader final : public io::Reader {
 public:
  explicit SharedBytesReader(std::shared_ptr<const std::string> bytes) : bytes(std::move(bytes)) {}

  Result<size_t> Read(std::span<char> buffer) override {
    const size_t count = bytes->copy(buffer.data(), buffer.size(), position);
    position += count;
    return count;
  }

 private:
  std::shared_ptr<const std::string> bytes;
  size_t position = 0;
};

}  // namespace

Request Request::WithContext(lumeris::Context other) const {
  Request copy = *this;
  copy.Context = std::move(other);
  return copy;
}

void Request::SetBody(std::string bytes) {
  ContentLength = static_cast<int64_t>(bytes.size());
  GetBody = [shared = std::make_shared<const std::string>(std::move(bytes))] {
    return std::make_shared<SharedBytesReader>(shared);
  };
  Body = GetBody();
}

std::optional<Credentials> Request::BasicAuth() const {
  const std::string_view authorization = Header.Get("Authorization");
  if (!text::AsciiStartsWithFold(authorization, BasicScheme)) {
    return std::nullopt;
  }
  const std::string decoded = crypto::Base64Decode(authorization.substr(BasicScheme.size())).Or("");
  const auto [username, password, found] = text::Cut(decoded, ":");
  if (!found) {
    return std::nullopt;
  }
  return Credentials{std::string(username), std::string(password)};
}

void Request::SetBasicAuth(std::string_view username, std::string_view password) {
  Header.Set("Authorization", BasicAuthorization(username, password));
}

std::string BasicAuthorization(std::string_view username, std::string_view password) {
  return text::Concat(BasicScheme, crypto::Base64Encode(text::Concat(username, ":", password)));
}

Result<Request> NewRequest(const Context& ctx, std::string_view method, std::string_view url, std::string body) {
  if (!IsToken(method)) {
    return errors::Format("invalid method %q", method);
  }
  Request request;
  request.Context = ctx;
  request.Method = method;
  // The parser's reasons quote the text, or parts of it.
  request.URL = TRY_OR(url::Parse(url), url.contains('@') ? errors::New("invalid URL with credentials") : error);
  if (!body.empty()) {
    request.SetBody(std::move(body));
  }
  return request;
}

}  // namespace lumeris::http
