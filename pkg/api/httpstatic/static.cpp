#include "pkg/api/httpstatic/static.h"

#include <fcntl.h>

#include <algorithm>

#include "base/http/content/content.h"
#include "base/http/reply.h"
#include "base/logging/throttle.h"
#include "base/os/error.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"

namespace lumeris::httpstatic {
namespace {

struct Entry {
  os::File file;
  os::FileInfo info;
};

class Mount {
 public:
  Mount(std::string_view directory, StaticOptions given) : directory(directory), options(std::move(given)) {
    const std::string_view prefix = text::Trim(options.Prefix, "/");
    options.Prefix = prefix.empty() ? "" : text::Concat("/", prefix);
    if (options.IndexFile.empty()) {
      options.IndexFile = "index.html";
    }
  }

  void operator()(web::Context& context) const {
    const http::Request& request = context.Req();
    std::optional<std::string> name = NameAskedFor(request);
    if (!name) {
      return;
    }
    Result<Entry> entry = Open(*name);
    if (entry && entry->info.IsDirectory()) {
      if (!request.URL.Path.ends_with('/')) {
        // With one leading slash and backslashes escaped, no browser takes it for another host.
        context.Redirect(text::Concat(options.SubPath, "/", text::TrimLeft(request.URL.EscapedPath(), "/"), "/"));
        return;
      }
      name = path::Join(*name, options.IndexFile);
      entry = Open(*name);
    }
    if (entry && entry->info.IsRegular()) {
      Serve(context, *name, *entry);
    } else if (entry.Is(os::ErrShortage)) {
      ReportShortage(context, entry.Err());
    }
  }

 private:
  /// The path within the directory, rooted and clean, if the request is one for this mount.
  std::optional<std::string> NameAskedFor(const http::Request& request) const {
    std::string_view rest = request.URL.Path;
    if ((request.Method != "GET" && request.Method != "HEAD") || !text::ConsumePrefix(rest, options.Prefix) ||
        !(rest.empty() || rest.starts_with('/'))) {
      return std::nullopt;
    }
    std::string name = path::Clean(text::Concat("/", rest));
    const auto excludes = [&](const std::string& path) { return std::ranges::count(options.Exclude, path) > 0; };
    if (excludes(request.URL.Path) || excludes(options.Prefix + name)) {
      return std::nullopt;
    }
    return name;
  }

  Result<Entry> Open(std::string_view name) const {
    // Without O_NONBLOCK, opening a named pipe would wait for its writer.
    os::File file = TRY(os::File::Open(path::Join(directory, name), O_RDONLY | O_NONBLOCK, 0));
    os::FileInfo info = TRY(file.Stat());
    return Entry{std::move(file), std::move(info)};
  }

  void ReportShortage(web::Context& context, const Error& shortage) const {
    static logging::Throttle throttle;
    if (throttle.Admits()) {
      logger.Error("Cannot open static file", "error", shortage);
    }
    http::ReplyError(context.Resp(), http::StatusText(http::StatusInternalServerError),
                     http::StatusInternalServerError);
  }

  void Serve(web::Context& context, std::string_view name, Entry& entry) const {
    if (!options.SkipLogging) {
      logger.Info("[Static] Serving", "file", name);
    }
    if (options.AddHeaders) {
      options.AddHeaders(context);
    }
    http::ServeContent(context.Resp(), context.Req(), http::Content::OfFile(entry.file, entry.info));
    if (const Result<> closed = entry.file.Close(); !closed) {
      logger.Error("Failed to close file", "error", closed.Err());
    }
  }

  std::string directory;
  StaticOptions options;
  log::Logger logger = log::New("static");
};

}  // namespace

web::Handler Static(std::string_view directory, StaticOptions options) {
  const Result<std::string> absolute = os::AbsolutePath(directory);
  if (!absolute) {
    errors::Fail("error getting work directory: %w", absolute.Err());
  }
  return Mount(*absolute, std::move(options));
}

}  // namespace lumeris::httpstatic
