#include "launch-service/solver/error_page.h"

#include "base/text/html.h"
#include "base/text/strings.h"
#include "launch-service/ujrw/coded_error.h"
#include "launch-service/ujrw/ujrw_executor.h"

namespace lumeris::solver {
namespace {

constexpr std::string_view Style = R"(body { font-family: Arial, sans-serif; }
h1 { color: #333; }
.label { font-weight: bold; font-size: 14px; margin-top: 20px; }
.error-detail { margin-top: 5px; }
table { margin-top: 10px; border-collapse: collapse; width: 100%; }
td { border: 1px solid #ddd; padding: 8px; text-align: left; }
.wide { width: 87%; }
.narrow { width: 13%; }
)";

std::string StorageTable(std::string_view instance, std::string_view serial) {
  std::string table = "<table>\n";
  for (const auto& [name, value] : {std::pair("Instance Name", instance), {"Storage Serial", serial}}) {
    table.append(text::Format("<tr><td class=\"narrow\">%s</td><td class=\"wide\">%s</td></tr>\n", name,
                              text::EscapeHtml(value)));
  }
  return table.append("</table>\n");
}

std::string ManagerTable(const std::vector<inventoryapi::ElementManager>& managers) {
  std::string table = "<table>\n<tr><td>Name</td><td>URL</td></tr>\n";
  for (const inventoryapi::ElementManager& manager : managers) {
    table.append(text::Format("<tr><td>%s</td><td>%s</td></tr>\n", text::EscapeHtml(manager.Name),
                              text::EscapeHtml(ujrw::ShownURL(manager.LoginScreenUri))));
  }
  return table.append("</table>\n");
}

}  // namespace

restapi::Reply ErrorPage(const Error& error, std::string_view instance, std::string_view serial,
                         const std::vector<inventoryapi::ElementManager>& managers) {
  const int status = ujrw::CodeOf(error);
  std::string message = text::EscapeHtml(error.Text());
  std::string page = text::Format(
      "<!DOCTYPE html>\n<html>\n<head>\n<title>%d %s</title>\n<style>\n%s</style>\n</head>\n<body>\n<h1>Error</h1>\n"
      "<div class=\"label\">Cannot launch Element manager</div>\n<div class=\"label\">Target Storage</div>\n",
      status, http::StatusText(status), Style);
  if (status == http::StatusNotFound || status == http::StatusConflict) {
    if (!managers.empty()) {
      message = text::ReplaceAll(message, ". ", ".<br>");
    }
    page.append(StorageTable(instance, serial));
    page.append(
        text::Format("<div class=\"label\">Cause of Error:</div>\n<div class=\"error-detail\">%s</div>\n", message));
    if (!managers.empty()) {
      page.append(ManagerTable(managers));
    }
  } else {
    page.append(text::Format("<p>%s</p>\n", message));
  }
  page.append("</body>\n</html>\n");
  return {.Status = status, .ContentType = "text/html; charset=utf-8", .Body = std::move(page)};
}

}  // namespace lumeris::solver
