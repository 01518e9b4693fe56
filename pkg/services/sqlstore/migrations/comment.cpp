/*
 * Creates two tables for comments: one for groups, which tie a thread to an object of an org, and
 * one for the comments themselves, which point to their group through group_id. That link is a
 * plain column with no foreign key declared, so deleting a group here does not by itself remove
 * its comments.
 */
#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

void AddCommentGroupMigrations(Migrator& mg) {
  const Table group{
      .Name = "comment_group",
      .Columns =
          {
              IdColumn(),
              Column("org_id", BigInt),
              Column("object_type", NVarchar(10)),
              Column("object_id", NVarchar(128)),
              Column("settings", MediumText),
              Column("created", Int),
              Column("updated", Int),
          },
  };
  mg.AddMigration("create comment group table", AddTableMigration(group));
  // Allows one group per object within an org. The same object_type and object_id may occur again
  // under another org_id.
  mg.AddMigration("add index comment_group.org_id_object_type_object_id",
                  AddIndexMigration(group, UniqueIndex({"org_id", "object_type", "object_id"})));
}

void AddCommentMigrations(Migrator& mg) {
  const Table comment{
      .Name = "comment",
      .Columns =
          {
              IdColumn(),
              Column("group_id", BigInt),
              Column("user_id", BigInt),
              Column("content", MediumText),
              Column("created", Int),
              Column("updated", Int),
          },
  };
  mg.AddMigration("create comment table", AddTableMigration(comment));
  // Not unique, because many comments share a group.
  mg.AddMigration("add index comment.group_id", AddIndexMigration(comment, PlainIndex({"group_id"})));
  mg.AddMigration("add index comment.created", AddIndexMigration(comment, PlainIndex({"created"})));
}

}  // namespace lumeris::migrations
