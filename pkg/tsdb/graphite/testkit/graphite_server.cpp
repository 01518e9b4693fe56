/*
 * Runs Graphite as a Python process for tests. The constructor writes the settings and a small
 * program into a temporary folder, passes the series through standard input and returns once the
 * program listens.
 */
#include "pkg/tsdb/graphite/testkit/graphite_server.h"

#include "base/text/format.h"

namespace lumeris::graphite::testkit {
namespace {

constexpr std::string_view Settings = R"(
SECRET_KEY = 'x'
TIME_ZONE = 'UTC'
CARBONLINK_HOSTS = []
STORAGE_DIR = LOG_DIR = CONF_DIR = '%s'
)";

// Graphite's own development server says that it is ready before it listens.
constexpr std::string_view Program = R"(
import json, os, sys, whisper
from wsgiref.simple_server import make_server
for name, points in json.load(sys.stdin).items():
    path = 'whisper/' + name.replace('.', '/') + '.wsp'
    os.makedirs(os.path.dirname(path), exist_ok=True)
    whisper.create(path, [(60, 7 * 24 * 60)])
    whisper.update_many(path, points)
from graphite.wsgi import application
server = make_server('127.0.0.1', int(sys.argv[1]), application)
print('listening', flush=True)
server.serve_forever()
)";

lumeris::testkit::Command Prepare(const lumeris::testkit::TempFolder& folder, std::string_view port,
                                  std::string series) {
  // Python looks for modules beside the script, which is how it finds own_settings. The same
  // folder is the working directory, so the program's relative whisper path lies under
  // STORAGE_DIR.
  folder.Write("own_settings.py", text::Format(Settings, folder.Path()));
  return {.Arguments = {"/usr/bin/python3", folder.Write("serve.py", Program), std::string(port)},
          .Environment = {{"GRAPHITE_SETTINGS_MODULE", "own_settings"}},
          .Input = std::move(series),
          .Directory = folder.Path()};
}

}  // namespace

// Preparing the process needs the folder and the port, which are therefore declared before it.
GraphiteServer::GraphiteServer(std::string series)
    : port(text::ToString(lumeris::testkit::FreePort())), process(Prepare(folder, port, std::move(series))) {
  process.AwaitOutput("listening");
}

}  // namespace lumeris::graphite::testkit
