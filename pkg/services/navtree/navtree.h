#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/records/records.h"

namespace lumeris::models {
class ReqContext;
}

namespace lumeris::navtree {

/// A node of the front end's menu, in its JSON form.
struct NavLink {
  std::string Id;
  std::string Text;
  std::string Description;
  std::string Section;  ///< One of the names below, for the nodes at the top.
  std::string SubTitle;
  std::string Icon;
  std::string Img;
  std::string Url;
  std::string Target;
  int64_t SortWeight = 0;  ///< The lightest node comes first.
  bool Divider = false;
  bool HideFromMenu = false;
  bool HideFromTabs = false;
  bool ShowIconInNavbar = false;
  bool RoundIcon = false;
  std::vector<NavLink> Children;
  std::string HighlightText;
  std::string HighlightID;
  std::string EmptyMessageId;
};
RECORD(NavLink);

inline constexpr std::string_view NavSectionCore = "core";
inline constexpr std::string_view NavSectionPlugin = "plugin";
inline constexpr std::string_view NavSectionConfig = "config";

/// Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// What the caller may see, not yet sorted at the top.
  virtual Result<std::vector<NavLink>> GetNavTree(models::ReqContext& c, bool hasEditPerm) = 0;
};

}  // namespace lumeris::navtree
