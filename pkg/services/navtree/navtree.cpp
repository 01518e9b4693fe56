/*
 * Fixes the JSON keys under which the front end receives a menu node.
 */
#include "pkg/services/navtree/navtree.h"

namespace lumeris::navtree {

// Text is written even when empty. The other fields vanish when they are empty, false or zero, so
// a node without a weight has no sortWeight key and the reader must take that for 0. A changed key
// here changes what the front end gets.
DESCRIBE(NavLink, FIELD(Id, .json = "id,omitempty"), FIELD(Text, .json = "text"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Section, .json = "section,omitempty"),
         FIELD(SubTitle, .json = "subTitle,omitempty"), FIELD(Icon, .json = "icon,omitempty"),
         FIELD(Img, .json = "img,omitempty"), FIELD(Url, .json = "url,omitempty"),
         FIELD(Target, .json = "target,omitempty"), FIELD(SortWeight, .json = "sortWeight,omitempty"),
         FIELD(Divider, .json = "divider,omitempty"), FIELD(HideFromMenu, .json = "hideFromMenu,omitempty"),
         FIELD(HideFromTabs, .json = "hideFromTabs,omitempty"),
         FIELD(ShowIconInNavbar, .json = "showIconInNavbar,omitempty"), FIELD(RoundIcon, .json = "roundIcon,omitempty"),
         FIELD(Children, .json = "children,omitempty"), FIELD(HighlightText, .json = "highlightText,omitempty"),
         FIELD(HighlightID, .json = "highlightId,omitempty"),
         FIELD(EmptyMessageId, .json = "emptyMessageId,omitempty"));

}  // namespace lumeris::navtree
