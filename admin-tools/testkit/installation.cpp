#include "admin-tools/testkit/installation.h"

#include <sys/stat.h>

#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/regex/regex.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::command::testkit {
namespace {

constexpr std::string_view Places[] = {"opt", "var/opt", "var/log", "etc/passwd", "etc/group", "usr/sbin"};

constexpr std::string_view StandIn = R"(#!/bin/sh
line="${0##*/}${*:+ $*}"
echo "$line" >> %s/commands
while read -r status answered; do
  [ "$line" != "$answered" ] || exit "$status"
done < %s/answers
)";

constexpr std::pair<unsigned, std::string_view> Accounts[] = {{0, "root"}, {4001, "ardentix"}, {4002, "zephrin"}};

std::string WithoutDates(std::string_view log) {
  return regex::Regex::MustCompile(R"(\d{4}/\d\d/\d\d \d\d:\d\d:\d\d )").ReplaceAll(log, "");
}

std::string NameOf(unsigned id) {
  for (const auto& [number, name] : Accounts) {
    if (number == id) {
      return std::string(name);
    }
  }
  return std::to_string(id);
}

}  // namespace

Installation::Installation() {
  std::string passwd;
  std::string group;
  for (const auto& [id, name] : Accounts) {
    passwd += text::Format("%s:x:%d:%d::/:/bin/sh\n", name, id, id);
    group += text::Format("%s:x:%d:\n", name, id);
  }
  Write("etc/passwd", passwd);
  Write("etc/group", group);
  Write("answers", "");
  Write("commands", "");
  const std::string script = text::ReplaceAll(StandIn, "%s", Root.Path());
  for (const std::string_view program :
       {"bin/systemctl", "bin/firewall-cmd", "usr/sbin/restorecon", "opt/quorvex/ardentix_lumeris/bin/changenonroot",
        "opt/quorvex/Vestrane/utility/bin/vtrchgconnect.sh"}) {
    Write(program, script);
    MUST(os::ChangePermissions(Root / program, 0755));
  }
  MUST(os::MakeDirectories(Root / "var/log/quorvex/ardentix_lumeris/cli"));
  for (const std::string_view folder : {"system", "tessaly", "apigw", "etl/config"}) {
    MUST(os::MakeDirectories(Resolve(text::Concat("~/", folder))));
  }
  Write("certificates/server.pem", Server.Root());
  Write("~/system/.system_environment", text::Format("QZT_QJ_CA_CERT_DIR=%s/certificates\n", Root.Path()));
  Write("~/system/.lumeris_host_info",
        "LUMERIS_HOSTNAME=old.example\nLUMERIS_INTERNAL_IP=127.0.0.1\nLUMERIS_APIGW_PORT=443\n");
}

void Installation::Register() {
  const lumeris::testkit::Outcome outcome =
      Run("setupmerle", {"--vtrUri", Server.URL(), "--vtrUsername", std::string(Server.Username), "--vtrPassword",
                         std::string(Server.Password)});
  if (outcome.Status != 0) {
    errors::Fail("the product can't be registered:\n%s", outcome.Output);
  }
  TakeLog("setupmerle");
  TakeCommands();
  Server.TakeRequests();
}

lumeris::testkit::Outcome Installation::Run(std::string_view tool, const std::vector<std::string>& arguments,
                                            const std::string& input) const {
  std::string script;
  for (const std::string_view place : Places) {
    script += text::Format("mount --bind %s/%s /%s && ", Root.Path(), place, place);
  }
  std::vector<std::string> words = {
      "unshare", "--mount", "sh", "-c", script + R"(exec "$@")", "sh", lumeris::testkit::BuiltProgram(tool)};
  words.insert(words.end(), arguments.begin(), arguments.end());
  lumeris::testkit::Outcome outcome =
      lumeris::testkit::Run({.Arguments = std::move(words),
                             .Environment = {{"PATH", text::Concat(Root.Path(), "/bin:", os::GetEnv("PATH"))}},
                             .Input = input});
  outcome.Output = WithoutDates(outcome.Output);
  return outcome;
}

void Installation::Answer(std::string_view commandLine, int status) {
  Write("answers", text::Format("%s%d %s\n", Read("answers"), status, commandLine));
}

std::vector<std::string> Installation::TakeCommands() const {
  std::vector<std::string> lines = text::FieldsBy(Read("commands"), "\n");
  Write("commands", "");
  return lines;
}

std::string Installation::TakeLog(std::string_view tool) const {
  const std::string path = text::Format("var/log/quorvex/ardentix_lumeris/cli/%s.log", tool);
  std::string log = WithoutDates(Read(path));
  Write(path, "");
  return log;
}

void Installation::Write(std::string_view path, std::string_view content) const {
  const std::string place = Resolve(path);
  MUST(os::MakeDirectories(path::Dir(place)));
  MUST(os::WriteFile(place, content));
}

std::string Installation::Read(std::string_view path) const {
  return MUST(os::ReadFile(Resolve(path)));
}

std::string Installation::AttributesOf(std::string_view path) const {
  struct stat info{};
  if (stat(Resolve(path).c_str(), &info) < 0) {
    return "none";
  }
  return text::Format("%s:%s %s", NameOf(info.st_uid), NameOf(info.st_gid), text::FormatInt(info.st_mode & 0777, 8));
}

std::string Installation::Resolve(std::string_view path) const {
  const bool isSetting = text::ConsumePrefix(path, "~/");
  return Root / text::Concat(isSetting ? "var/opt/quorvex/ardentix_lumeris/" : "", path);
}

}  // namespace lumeris::command::testkit
