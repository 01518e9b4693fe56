#include "pkg/web/binding.h"

#include "base/http/content_type.h"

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

}  // namespace

Result<> Bind(http::Request& request, json::Target target) {
  const std::shared_ptr<io::Reader> body = std::move(request.Body);
  if (TRY(http::ParseMediaType(request.Header.Get("Content-Type"))).Type != "application/json") {
    return errors::New("bad content type");
  }
  if (body) {
    if (Result<> decoded = json::UnmarshalFirst(*body, target); !decoded && !decoded.Is(json::ErrEmpty)) {
      return decoded;
    }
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
