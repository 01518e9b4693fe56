#include "pkg/web/binding.h"

#include "base/http/content/content_type.h"
#include "base/regex/allowance.h"
#include "pkg/models/req_context.h"
#include "pkg/services/contexthandler/from_context.h"
#include "pkg/web/input_observer.h"

namespace lumeris::web {
namespace {

using records::Kind;

Result<> CheckRequired(const records::Field& field, records::Ref value) {
  if (field.tags.binding != "Required" || !records::IsZeroValue(value)) {
    return {};
  }
  const bool isList = value.type->kind == Kind::List || value.type->kind == Kind::Bytes;
  return errors::Format("required %s %s must not be empty", isList ? "slice" : "value", field.name);
}

Error TooLarge(size_t limit) {
  return errors::New(text::Format("request body is larger than the limit of %d bytes", limit), io::ErrTooLarge);
}

/// Unlike `io::LimitedReader`, it fails where there is more.
class BoundedBody final : public io::Reader {
 public:
  BoundedBody(io::Reader& body, size_t limit) : body(body), limit(limit) {}

  Result<size_t> Read(std::span<char> buffer) override {
    const size_t count = TRY(body.Read(buffer));
    total += count;
    if (total > limit) {
      return TooLarge(limit);
    }
    return count;
  }

 private:
  io::Reader& body;
  const size_t limit;
  size_t total = 0;
};

Result<> Decode(const lumeris::Context& ctx, io::Reader& body, int64_t announced, size_t limit, json::Target target) {
  if (std::cmp_greater(announced, limit)) {
    return TooLarge(limit);
  }
  BoundedBody bounded(body, limit);
  const regex::Allowance patterns(ctx);
  const Result<> decoded = json::UnmarshalFirst(bounded, target);
  return decoded.Is(json::ErrEmpty) ? Result<>() : decoded;
}

}  // namespace

size_t BodyLimit(const http::Request& request) {
  const models::ReqContext* caller = contexthandler::FromContext(request.Context);
  return caller != nullptr && (caller->IsSignedIn || caller->AllowAnonymous) ? MaxBodySize : MaxStrangersBodySize;
}

Result<std::string> ReadBody(const http::Request& request) {
  return request.Body ? io::ReadAll(*request.Body, BodyLimit(request)) : std::string();
}

Result<> Bind(http::Request& request, json::Target target, std::optional<size_t> limit) {
  if (const InputObserver* observer = request.Context.Value(InputObserverKey)) {
    observer->Body(*target.type);
  }
  const std::shared_ptr<io::Reader> body = std::move(request.Body);
  if (TRY(http::ParseMediaType(request.Header.Get("Content-Type"))).Type != "application/json") {
    return errors::New("bad content type");
  }
  if (body) {
    TRY(Decode(request.Context, *body, request.ContentLength, limit.value_or(BodyLimit(request)), target));
  }
  return Validate(target);
}

Result<> Validate(json::Target value) {
  const records::Type& type = *value.type;
  if (type.hooks.Validate != nullptr) {
    return type.hooks.Validate(value.value);
  }
  if (type.kind == Kind::Record) {
    for (const records::Field& field : type.fields) {
      TRY(CheckRequired(field, value[field]));
      TRY(Validate(value[field]));
    }
  } else if (type.kind == Kind::List || type.kind == Kind::Array || type.kind == Kind::Optional) {
    for (size_t i = 0; i < type.length(value.value); ++i) {
      TRY(Validate(records::Ref(type.element(), type.at(value.value, i))));
    }
  }
  return {};
}

}  // namespace lumeris::web
