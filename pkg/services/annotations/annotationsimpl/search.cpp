#include "pkg/services/annotations/annotationsimpl/search.h"

#include <algorithm>
#include <optional>

#include "base/text/strings.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/permissions/dashboard.h"
#include "pkg/services/tag/model.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::annotations {
namespace {

using brelko::builder::Fragment;

constexpr int64_t DefaultLimit = 100;

/// Takes the quoted name of the table "user", and the statement that chooses the ids. A number in "alert_id" is that of
/// a rule or of a legacy alert, so the alert must have the panel, too.
constexpr std::string_view FoundSQL = R"sql(
	SELECT
		annotation.id, annotation.epoch AS time, annotation.epoch_end AS time_end, annotation.dashboard_id,
		annotation.panel_id, annotation.new_state, annotation.prev_state, annotation.alert_id, annotation.text,
		annotation.tags, annotation.data, annotation.created, annotation.updated, usr.email, usr.login,
		alert.name AS alert_name
	FROM annotation
	LEFT OUTER JOIN %s AS usr ON usr.id = annotation.user_id
	LEFT OUTER JOIN alert ON alert.id = annotation.alert_id AND alert.dashboard_id = annotation.dashboard_id
		AND alert.panel_id = annotation.panel_id
	INNER JOIN (%s) dt ON dt.id = annotation.id
	ORDER BY annotation.epoch_end DESC, annotation.epoch DESC, annotation.id DESC)sql";

/// For a search by "alert_id": leaves out what a legacy alert has written, if a rule on another panel has its number.
/// Only legacy alerts write no text.
constexpr std::string_view IsOfRuleSQL =
    " AND NOT (a.text = '' AND EXISTS (SELECT 1 FROM alert_rule WHERE alert_rule.id = a.alert_id "
    "AND alert_rule.org_id = a.org_id AND NOT EXISTS (SELECT 1 FROM dashboard WHERE dashboard.id = a.dashboard_id "
    "AND dashboard.uid = alert_rule.dashboard_uid AND alert_rule.panel_id = a.panel_id)))";

/// What the asked tags are, as conditions on the table "tag". An annotation must have a tag for each of them.
std::vector<Fragment> AskedTags(const migrator::Dialect& dialect, const ItemQuery& query) {
  std::vector<Fragment> asked;
  for (const tag::Tag& tag : tag::ParseTagPairs(query.Tags)) {
    Fragment condition{text::Concat("(tag.", dialect.Quote("key"), " = ?"), {tag.Key}};
    if (!tag.Value.empty()) {
      condition.Append({text::Concat(" AND tag.", dialect.Quote("value"), " = ?"), {tag.Value}});
    }
    condition.Text += ")";
    if (query.MatchAny && !asked.empty()) {
      asked.front().Text += " OR ";
      asked.front().Append(condition);
    } else {
      asked.push_back(std::move(condition));
    }
  }
  return asked;
}

/// The annotations of the first tag that is rare, as the table "a" up to its first condition. By itself the database
/// looks through the time range for the tags. Where one of them is rare, that takes long; so it is made to begin with
/// those that have this tag, which then is no condition any more.
Result<std::optional<Fragment>> OfARareTag(db::DBSession& session, std::vector<Fragment>& tags) {
  constexpr int64_t MaxOfARareTag = 1000;
  for (auto tag = tags.begin(); tag != tags.end(); ++tag) {
    const std::string links =
        text::Concat(" FROM annotation_tag WHERE tag_id IN (SELECT id FROM tag WHERE ", tag->Text, ")");
    const std::string firstOnes = text::Concat("SELECT 1", links, session.GetDialect().Limit(MaxOfARareTag + 1));
    int64_t count = 0;
    TRY(session.SQL(text::Concat("SELECT COUNT(*) FROM (", firstOnes, ") counted"), tag->Args).Get(count));
    if (count <= MaxOfARareTag) {
      Fragment few{text::Concat("(SELECT DISTINCT annotation_id", links,
                                ") few CROSS JOIN annotation a WHERE a.id = few.annotation_id AND "),
                   tag->Args};
      tags.erase(tag);
      return few;
    }
  }
  return std::nullopt;
}

/// The condition for what rules and alerts have written. SQLite takes the index on "alert_id" for it, and reads and
/// sorts all that there are. Where they are many, the plus keeps it from that index, so that it goes back in time.
Result<std::string_view> IsOfAnAlert(db::DBSession& session, const ItemQuery& query) {
  constexpr int64_t Many = 10'000;
  int64_t count = 0;
  if (session.GetDialect().DriverName() == migrator::SQLite) {
    const std::string_view which = query.AlertId != 0 ? "= ?" : "> ?";
    TRY(session
            .SQL(text::Concat("SELECT COUNT(*) FROM (SELECT 1 FROM annotation WHERE org_id = ? AND alert_id ", which,
                              session.GetDialect().Limit(Many + 1), ")"),
                 query.OrgId, query.AlertId)
            .Get(count));
  }
  return count > Many ? " AND +a.alert_id > 0" : " AND a.alert_id > 0";
}

/// The latest end of the annotations in `scope` that began by `to`, or `to` if none of them ends later. As a bound it
/// changes no result, but spares a search that goes far back the way through all that is newer. MySQL enters no index
/// with the result of a sub-query, so this is a statement of its own.
Result<int64_t> LatestEnd(db::DBSession& session, const Fragment& scope, int64_t to) {
  Fragment latest{"SELECT COALESCE(MAX(a.epoch_end), ?) FROM annotation a WHERE ", {to}};
  latest.Append(scope);
  latest.Append({" AND a.epoch_end > a.epoch AND a.epoch_end > ? AND a.epoch <= ?", {to, to}});
  int64_t end = 0;
  TRY(session.SQL(latest.Text, latest.Args).Get(end));
  return end;
}

/// The annotations of the types that the user may read, and of dashboards only those that are open to him.
Result<Fragment> IsReadableFor(const user::SignedInUser* user) {
  const user::PermissionSet* permissions = user != nullptr ? user->PermissionsIn(user->OrgID) : nullptr;
  const user::HeldScopes* scopes =
      permissions != nullptr ? permissions->Find(accesscontrol::ActionAnnotationsRead) : nullptr;
  if (scopes == nullptr) {
    return errors::New("missing permissions");
  }
  const std::string prefix = accesscontrol::AnnotationScopeProvider.GetResourceScopeType("");
  const auto types = accesscontrol::ParseScopes(prefix, scopes->All());
  const auto mayRead = [&](std::string_view type) {
    return !types || std::ranges::find(*types, accesscontrol::ResourceIDs::value_type(type)) != types->end();
  };

  Fragment condition{" AND (1 = 0"};
  if (mayRead("organization")) {
    condition.Text += " OR a.dashboard_id = 0";
  }
  if (mayRead("dashboard")) {
    condition.Text +=
        " OR EXISTS (SELECT 1 FROM dashboard WHERE dashboard.id = a.dashboard_id AND dashboard.org_id = a.org_id AND ";
    condition.Append(permissions::AccessControlDashboardPermissionFilter(*user, models::PermissionType::View).Where());
    condition.Text += ")";
  }
  condition.Text += ")";
  return condition;
}

}  // namespace

std::string LimitOf(const migrator::Dialect& dialect, int64_t limit) {
  return limit < 0 ? "" : dialect.Limit(limit == 0 ? DefaultLimit : limit);
}

Result<Fragment> SearchStatement(db::DBSession& session, const ItemQuery& query, bool hasAccessControl) {
  const migrator::Dialect& dialect = session.GetDialect();
  std::vector<Fragment> tags = AskedTags(dialect, query);
  const std::optional<Fragment> ofARareTag = TRY(OfARareTag(session, tags));
  Fragment scope{"a.org_id = ?", {query.OrgId}};
  for (const auto& [condition, id] : {std::pair(" AND a.id = ?", query.AnnotationId),
                                      {" AND a.alert_id = ?", query.AlertId},
                                      {" AND a.dashboard_id = ?", query.DashboardId},
                                      {" AND a.panel_id = ?", query.PanelId},
                                      {" AND a.user_id = ?", query.UserId}}) {
    if (id != 0) {
      scope.Append({condition, {id}});
    }
  }
  Fragment ids{"SELECT a.id FROM "};
  ids.Append(ofARareTag.value_or(Fragment{"annotation a WHERE "}));
  ids.Append(scope);
  if (query.AlertId != 0) {
    ids.Text += IsOfRuleSQL;
  }
  if (query.From > 0 && query.To > 0) {
    ids.Append({" AND a.epoch <= ? AND a.epoch_end >= ?", {query.To, query.From}});
    if (!ofARareTag) {
      const int64_t latestEnd = TRY(LatestEnd(session, scope, query.To));
      ids.Append({" AND a.epoch_end <= ?", {latestEnd}});
    }
  }
  if (query.Type == "alert") {
    ids.Text += TRY(IsOfAnAlert(session, query));
  } else if (query.Type == "annotation") {
    ids.Text += " AND a.alert_id = 0";
  }
  for (const Fragment& tag : tags) {
    // Where few tags exist, PostgreSQL has no statistics on them, and would turn an EXISTS into a join with all that
    // have the tag. Counting keeps to the order of time.
    ids.Text +=
        " AND (SELECT COUNT(*) FROM annotation_tag INNER JOIN tag ON tag.id = annotation_tag.tag_id "
        "WHERE annotation_tag.annotation_id = a.id AND (";
    ids.Append(tag);
    ids.Text += ")) > 0";
  }
  if (hasAccessControl) {
    ids.Append(TRY(IsReadableFor(query.SignedInUser)));
  }
  ids.Text += " ORDER BY a.epoch_end DESC, a.epoch DESC, a.id DESC" + LimitOf(dialect, query.Limit);
  return Fragment{text::Format(FoundSQL, dialect.Quote("user"), ids.Text), ids.Args};
}

}  // namespace lumeris::annotations
