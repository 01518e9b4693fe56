/*
 * Describes the JSON form of a team's group, and answers any question for teams with an empty
 * list, which is a success and no error.
 */
#include "pkg/services/ldap/groups.h"

namespace lumeris::ldap {

DESCRIBE(TeamOrgGroupDTO, FIELD(TeamName, .json = "teamName"), FIELD(OrgName, .json = "orgName"),
         FIELD(GroupDN, .json = "groupDN"));

Result<std::vector<TeamOrgGroupDTO>> OSSGroups::GetTeams(std::span<const std::string> /*groups*/,
                                                         std::span<const int64_t> /*orgIDs*/) const {
  return std::vector<TeamOrgGroupDTO>();
}

}  // namespace lumeris::ldap
