/*
 * Builds the annotations with their clean-up, and then the comments, whose permission check needs
 * the annotations. Data flows one way: the repository goes into the checker, and the checker into
 * the comment service. The rest comes from earlier blocks, among them the tags, guardians,
 * dashboards, users and the live hub.
 */
#include "pkg/services/annotations/annotationsimpl/annotations.h"

#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/live.h"
#include "pkg/services/annotations/annotationsimpl/cleanup.h"
#include "pkg/services/comments/commentsimpl/permissions.h"
#include "pkg/services/comments/commentsimpl/service.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::wiring {

void WireAnnotations(Graph& graph) {
  sqlstore::Store& store = *graph.SQLStore;
  graph.Annotations = graph.Keep(annotations::ProvideRepository(store, *graph.Cfg, *graph.Tags, *graph.Clock));
  graph.AnnotationCleaner = graph.Keep(annotations::ProvideCleanupService(store, *graph.Clock));

  // Takes `Annotations` from above as well as dashboards and their guardians, so it can't be built
  // before the repository.
  graph.CommentPermissions = graph.Keep(comments::NewPermissionChecker({.Features = *graph.Toggles,
                                                                        .AccessControl = *graph.AccessControl,
                                                                        .Guardians = *graph.Guardians,
                                                                        .Dashboards = *graph.Dashboards,
                                                                        .Annotations = *graph.Annotations}));
  // Reads `Node` through `graph.Live`, so the block for the live hub must have run, and that for
  // users as well.
  graph.Comments = graph.Keep(comments::ProvideService({.DB = store,
                                                        .Cfg = *graph.Cfg,
                                                        .Clock = *graph.Clock,
                                                        .Permissions = *graph.CommentPermissions,
                                                        .Users = *graph.Users,
                                                        .Live = graph.Live->Node}));
}

}  // namespace lumeris::wiring
