#include "pkg/middleware/recovery.h"

#include "base/errors/guard.h"
#include "base/errors/stack.h"
#include "base/http/reply.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "base/tmpl/value.h"
#include "pkg/models/req_context.h"
#include "pkg/services/contexthandler/from_context.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"

namespace lumeris::middleware {
namespace {

constexpr std::string_view Unknown = "???";
constexpr std::string_view ApiMessage =
    "Internal Server Error - Check the Ardentix lumeris Tessaly server logs for the detailed error message.";

/// What the client is told. Only a developer learns more than the default.
struct Disclosure {
  std::string title = "Server Error";
  std::string detail;
};

/// "lumeris::web::Context::HTML" becomes "Context::HTML": the frame's file tells the rest.
std::string_view ShortName(std::string_view function) {
  if (function.empty()) {
    return Unknown;
  }
  const bool isOwn = text::ConsumePrefix(function, "lumeris::");
  return isOwn && function.contains("::") ? text::Cut(function, "::").After : function;
}

std::string_view SourceLine(std::string_view source, int number) {
  const std::vector<std::string_view> lines = text::SplitViews(source, "\n");
  return number >= 1 && number <= std::ssize(lines) ? text::TrimSpace(lines[number - 1]) : Unknown;
}

/// A line for each frame, and where its source file is at hand a second one with the function and the statement.
std::string StackText(const std::vector<errors::Frame>& frames) {
  std::string stack;
  std::string lastFile;
  Result<std::string> source;
  for (const errors::Frame& frame : frames) {
    if (frame.File.empty() || frame.File.starts_with("/usr/")) {
      continue;
    }
    stack += text::Format("%s:%d (0x%x)\n", frame.File, frame.Line, frame.Address);
    if (std::exchange(lastFile, frame.File) != frame.File) {
      source = os::ReadFile(frame.File);
    }
    if (source) {
      stack += text::Format("\t%s: %s\n", ShortName(frame.Function), SourceLine(*source, frame.Line));
    }
  }
  return stack;
}

void AnswerWithJSON(const web::Context& context, const Disclosure& disclosure) {
  const std::string error =
      disclosure.detail.empty() ? disclosure.title : text::Concat(disclosure.title, " - ", disclosure.detail);
  context.JSON(http::StatusInternalServerError, json::Value::Object({{"message", ApiMessage}, {"error", error}}));
}

void AnswerWithPage(const setting::Cfg& cfg, const web::Context& context, const log::Logger& logger,
                    const Disclosure& disclosure) {
  const tmpl::Map page{{"Title", disclosure.title},
                       {"AppTitle", "Lumeris"},
                       {"AppSubUrl", cfg.AppSubURL},
                       {"Theme", cfg.DefaultTheme},
                       {"ErrorMsg", disclosure.detail}};
  const Result<> rendered =
      errors::Guard([&] { context.HTML(http::StatusInternalServerError, cfg.ErrTemplateName, page); });
  if (!rendered) {
    logger.Error("Failed to render the error page", "error", rendered.Err());
    http::ReplyError(context.Resp(), "Internal Server Error", http::StatusInternalServerError);
  }
}

/// Must be called inside a catch block.
void Recover(const setting::Cfg& cfg, const web::Context& context) {
  // Finding out what was thrown throws it again, which replaces the remembered stack.
  const std::vector<errors::Frame> frames = errors::StackOfLastThrow();
  const Error failure = errors::CurrentException().Reason;

  const models::ReqContext* reqContext = contexthandler::FromContext(context.Ctx());
  const log::Logger logger = reqContext != nullptr ? reqContext->Logger : log::New("recovery");
  if (failure.Is(http::ErrAbortHandler)) {
    logger.Error("Request error", "error", failure);
    context.Abort();
    return;
  }

  const std::string stack = StackText(frames);
  logger.Error("Request error", "error", failure, "stack", stack);
  if (context.Resp().Written()) {
    return;
  }

  // The handler may have described a body that it never sent.
  context.Resp().Header().Del("Content-Length");
  context.Resp().Header().Del("Content-Encoding");
  const Disclosure disclosure =
      setting::Process().Env == setting::Dev ? Disclosure{std::string(failure.Text()), stack} : Disclosure{};
  if (reqContext != nullptr && reqContext->IsApiRequest()) {
    AnswerWithJSON(context, disclosure);
  } else {
    AnswerWithPage(cfg, context, logger, disclosure);
  }
}

}  // namespace

web::Middleware Recovery(const setting::Cfg& cfg) {
  return [&cfg](http::Handler next) -> http::Handler {
    return [&cfg, next = std::move(next)](http::ResponseWriter& writer, http::Request& request) {
      const web::Context& context = web::ContextOf(request);
      const web::Context::Binding binding(context, writer, request);
      try {
        next(context.Resp(), request);
      } catch (...) {
        Recover(cfg, context);
      }
    };
  };
}

}  // namespace lumeris::middleware
