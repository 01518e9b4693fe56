#include "pkg/web/context.h"

#include "base/http/body/form.h"
#include "base/http/cookie.h"
#include "base/http/reply.h"
#include "base/net/address.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/tmpl/template.h"
#include "pkg/setting/process.h"
#include "pkg/web/input_observer.h"

namespace lumeris::web {
namespace {

/// Values of an operation context are constant, but handlers take their context as `Context&`.
struct Attached {
  mutable Context context;
};

constexpr ContextKey<Attached> FrameworkContextKey;

template <class T>
T& Current(T* bound) {
  if (bound == nullptr) {
    errors::Fail("web.Context used outside its request");
  }
  return *bound;
}

void Answer(ResponseWriter& writer, int status, std::string_view contentType, std::string_view body) {
  writer.Header().Set("Content-Type", contentType);
  writer.WriteHeader(status);
  // A client that has left is no failure of the handler.
  writer.Write(body).Ignore();
}

/// The name of a field that a handler asks for, once the observer knows of it.
std::string_view Observed(const http::Request& request, std::string_view name) {
  if (const InputObserver* observer = request.Context.Value(InputObserverKey)) {
    observer->Parameter(name);
  }
  return name;
}

}  // namespace

struct Context::State {
  http::Request* request = nullptr;
  ResponseWriter* writer = nullptr;
  std::shared_ptr<const tmpl::Set> templates;
  bool aborted = false;
};

Context::Context() : state(std::make_shared<State>()) {}

void Context::AttachTo(http::Request& request) const {
  request.Context = request.Context.With(FrameworkContextKey, {*this});
}

http::Request& Context::Req() const {
  return Current(state->request);
}

ResponseWriter& Context::Resp() const {
  return Current(state->writer);
}

std::string Context::RemoteAddr() const {
  const http::Request& request = Req();
  std::string_view claimed = request.Header.Get("X-Real-IP");
  if (claimed.empty()) {
    claimed = text::TrimSpace(text::Cut(request.Header.Get("X-Forwarded-For"), ",").Before);
  }
  if (net::ParseIP(claimed)) {
    return std::string(claimed);
  }
  return request.RemoteAddr.substr(0, request.RemoteAddr.rfind(':'));
}

const url::Values& Context::FormFields() const {
  http::Request& request = Req();
  if (!request.Form) {
    const bool isMultipart = (request.Method == "POST" || request.Method == "PUT") &&
                             request.Header.Get("Content-Type").contains("multipart/form-data");
    (isMultipart ? http::ParseMultipartForm(request) : http::ParseForm(request)).Ignore();
  }
  return request.Form->Fields;
}

std::string Context::Query(std::string_view name) const {
  return std::string(FormFields().Get(Observed(Req(), name)));
}

std::vector<std::string> Context::QueryStrings(std::string_view name) const {
  const auto values = FormFields().GetAll(Observed(Req(), name));
  return {values.begin(), values.end()};
}

bool Context::QueryBool(std::string_view name) const {
  return text::ParseBool(FormFields().Get(Observed(Req(), name))).Or(false);
}

int64_t Context::QueryInt64(std::string_view name) const {
  return text::ParseIntClamped(FormFields().Get(Observed(Req(), name)));
}

std::string Context::GetCookie(std::string_view name) const {
  return url::QueryUnescape(http::FindCookie(Req().Header, name).value_or("")).Or("");
}

void Context::JSON(int status, json::Source value) const {
  auto body = json::Marshal(value, {.Indent = setting::Process().Env != setting::Prod});
  if (!body) {
    errors::Fail("Context.JSON: %w", body.Err());
  }
  *body += '\n';
  Answer(Resp(), status, "application/json; charset=UTF-8", *body);
}

void Context::HTML(int status, std::string_view name, const tmpl::Value& data) const {
  if (!state->templates) {
    errors::Fail("Context.HTML:no templates are loaded");
  }
  const auto page = state->templates->Render(name, data);
  if (!page) {
    errors::Fail("Context.HTML:%w", page.Err());
  }
  Answer(Resp(), status, "text/html; charset=UTF-8", *page);
}

void Context::Redirect(std::string_view location, int status) const {
  http::Redirect(Resp(), Req(), location, status);
}

void Context::SetTemplates(std::shared_ptr<const tmpl::Set> templates) const {
  state->templates = std::move(templates);
}

void Context::Abort() const {
  state->aborted = true;
}

bool Context::IsAborted() const {
  return state->aborted;
}

Context::Binding::Binding(const Context& context, http::ResponseWriter& writer, http::Request& request)
    : state(*context.state),
      writer(writer, request),
      earlierWriter(std::exchange(state.writer, &*this->writer)),
      earlierRequest(std::exchange(state.request, &request)) {}

Context::Binding::~Binding() {
  state.writer = earlierWriter;
  state.request = earlierRequest;
}

Context* FromContext(const lumeris::Context& ctx) {
  const Attached* attached = ctx.Value(FrameworkContextKey);
  return attached != nullptr ? &attached->context : nullptr;
}

Context& ContextOf(const http::Request& request) {
  Context* context = FromContext(request.Context);
  if (context == nullptr) {
    errors::Fail("no *web.Context found");
  }
  return *context;
}

}  // namespace lumeris::web
