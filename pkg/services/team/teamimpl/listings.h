#pragma once

// The team service's queries for lists. `enforce` says whether access control is on.

#include <vector>

#include "pkg/models/team.h"
#include "pkg/models/team_member.h"
#include "pkg/services/sqlstore/db_session.h"

namespace lumeris::team {

Result<models::SearchTeamQueryResult> Search(sqlstore::DBSession& session, const models::SearchTeamsQuery& query,
                                             bool enforce);

Result<models::TeamDTO> GetById(sqlstore::DBSession& session, const models::GetTeamByIdQuery& query);

Result<std::vector<models::TeamMemberDTO>> GetMembers(sqlstore::DBSession& session,
                                                      const models::GetTeamMembersQuery& query, bool enforce);

}  // namespace lumeris::team
