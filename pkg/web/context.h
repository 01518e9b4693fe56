#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "pkg/web/params.h"
#include "pkg/web/response_writer.h"

namespace lumeris::tmpl {
class Set;
class Value;
}  // namespace lumeris::tmpl

namespace lumeris::web {

/// The framework's view of one request: its current request and writer, and shorthands for reading the one and
/// answering through the other. For the request's own task only. Copies are views of the same request.
class Context {
 public:
  class Binding;

  /// The context of a new request. It is of use while a `Binding` exists.
  Context();

  /// Stores a view of this request in the request's operation context, for `FromContext`.
  void AttachTo(http::Request& request) const;

  /// The request and the writer that the running middleware of the chain was given. They throw after the request.
  http::Request& Req() const;
  ResponseWriter& Resp() const;

  /// The operation context, for calls to services.
  lumeris::Context Ctx() const { return Req().Context; }

  /// The client's address: "X-Real-IP", else the first of "X-Forwarded-For", else the peer without its port.
  std::string RemoteAddr() const;

  /// The first value of a form field or query parameter, or "". The first of these readers takes a form from the body.
  std::string Query(std::string_view name) const;
  std::vector<std::string> QueryStrings(std::string_view name) const;
  /// True for exactly 1, t, T, true, True and TRUE.
  bool QueryBool(std::string_view name) const;
  /// 0 when absent or not a decimal number; the nearest limit when out of range.
  int64_t QueryInt(std::string_view name) const { return QueryInt64(name); }
  int64_t QueryInt64(std::string_view name) const;

  /// The unescaped value of a cookie; "" when there is none or it does not decode.
  std::string GetCookie(std::string_view name) const;

  /// Answers with a value, or with a page from the templates of `Renderer`. Throws, with nothing written, when that
  /// can't be rendered.
  void JSON(int status, json::Source value) const;
  void HTML(int status, std::string_view name, const tmpl::Value& data) const;

  void Redirect(std::string_view location, int status = http::StatusFound) const;

  void SetTemplates(std::shared_ptr<const tmpl::Set> templates) const;

  /// Gives up the answer: once the chain has returned, the connection is closed on whatever was written.
  void Abort() const;
  bool IsAborted() const;

 private:
  struct State;

  const url::Values& FormFields() const;

  std::shared_ptr<State> state;
};

/// Makes a writer and a request the current ones of a context for a scope, and then puts the earlier ones back.
/// A middleware that passes on a writer of its own needs none: every handler further down binds what it is given.
class Context::Binding {
 public:
  Binding(const Context& context, http::ResponseWriter& writer, http::Request& request);
  Binding(const Binding&) = delete;
  Binding& operator=(const Binding&) = delete;
  ~Binding();

 private:
  State& state;
  Rw writer;
  ResponseWriter* earlierWriter;
  http::Request* earlierRequest;
};

/// The framework context of the request that `ctx` belongs to, or null. It lives as long as `ctx`.
Context* FromContext(const lumeris::Context& ctx);

/// The framework context of a request. Throws when there is none.
Context& ContextOf(const http::Request& request);

}  // namespace lumeris::web
