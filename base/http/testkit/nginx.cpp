#include "base/http/testkit/nginx.h"

#include "base/text/format.h"

namespace lumeris::http::testkit {
namespace {

/// One process in the foreground, which writes nothing outside its folder.
constexpr std::string_view Configuration = R"(
daemon off;
master_process off;
pid nginx.pid;
error_log stderr notice;
events {}
http {
  access_log off;
  client_body_temp_path .; proxy_temp_path .; fastcgi_temp_path .; uwsgi_temp_path .; scgi_temp_path .;
  %s
})";

}  // namespace

Nginx::Nginx(const lumeris::testkit::TempFolder& folder, std::string_view directives)
    : process({{"/usr/sbin/nginx", "-e", "stderr", "-p", folder.Path(), "-c",
                folder.Write("nginx.conf", text::Format(Configuration, directives))}}) {
  process.AwaitOutput("getrlimit");  // Logged once the ports are open.
}

}  // namespace lumeris::http::testkit
