#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/records/records.h"

namespace lumeris::ldap {

struct TeamOrgGroupDTO {
  std::string TeamName;
  std::string OrgName;
  std::string GroupDN;
};
RECORD(TeamOrgGroupDTO);

/// Which teams follow which groups of the directory. Asked from any thread.
class Groups {
 public:
  virtual ~Groups() = default;

  virtual Result<std::vector<TeamOrgGroupDTO>> GetTeams(std::span<const std::string> groups,
                                                        std::span<const int64_t> orgIDs) const = 0;
};

/// In this edition no team follows a group.
class OSSGroups final : public Groups {
 public:
  Result<std::vector<TeamOrgGroupDTO>> GetTeams(std::span<const std::string> groups,
                                                std::span<const int64_t> orgIDs) const override;
};

}  // namespace lumeris::ldap
