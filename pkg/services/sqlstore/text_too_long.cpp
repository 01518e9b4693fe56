#include "pkg/services/sqlstore/text_too_long.h"

#include "base/sql/mysql/mysql.h"
#include "base/sql/postgres/postgres.h"
#include "base/text/strings.h"

namespace lumeris::sqlstore {
namespace {

std::string_view Between(std::string_view text, std::string_view begin, std::string_view end) {
  return text::Cut(text::Cut(text, begin).After, end).Before;
}

/// Takes only names and numbers from the servers' messages, whose words depend on their languages.
std::optional<std::string> ReasonOf(const Error& failure) {
  constexpr std::string_view Unknown = "text too long";
  if (const auto* refusal = failure.As<sql::postgres::ServerError>(); refusal != nullptr && refusal->Code == "22001") {
    // "value too long for type character varying(190)"
    const std::string_view length = Between(refusal->Message, "(", ")");
    return length.empty() ? std::string(Unknown) : text::Format("%s, max %s characters", Unknown, length);
  }
  if (const auto* refusal = failure.As<sql::mysql::ServerError>(); refusal != nullptr && refusal->Number == 1406) {
    // "Data too long for column 'name' at row 1"
    const std::string_view column = Between(refusal->Message, "'", "'");
    return column.empty() ? std::string(Unknown) : text::Concat(column, " too long");
  }
  return std::nullopt;
}

}  // namespace

Error ExplainLongText(const Error& failure) {
  std::optional<std::string> reason = ReasonOf(failure);
  return reason ? errors::Of(TextTooLong{*std::move(reason), failure}) : failure;
}

}  // namespace lumeris::sqlstore
