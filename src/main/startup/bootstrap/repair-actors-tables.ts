/*
 * Brings two tables of the actors database up to the columns that the code expects. Both repairs
 * look at the columns that exist, not at a version number, and change nothing when these are
 * complete. The agents table is extended in place and keeps its rows, whereas scheduled_tasks is
 * emptied and built anew from its definition in ACTORS_TABLES.
 */
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import {
  addMissingColumns,
  finishInterruptedRebuild,
  hasColumn,
  hasTable,
} from "../../database/migration/table-changes.ts";
import { ACTORS_TABLES } from "../../database/schemas/actors/actors-tables.ts";
import { buildCreateIndexSql, buildCreateTableSql } from "../../database/tables/table-sql.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";

/** Earlier versions could leave registries of the newest schema version without some of its columns. */
export function repairAgentsTable(actors: QueryConnection): void {
  // Columns and indexes belong in one transaction: with the columns already there, the next run
  // would return early and never create the indexes.
  const columns = actors.transaction(() => {
    const added = addMissingColumns(actors, "agents", ["project_id TEXT", "vault_id TEXT", "icon TEXT"]);
    if (added.length === 0) return added;
    actors.run("CREATE INDEX IF NOT EXISTS idx_agents_project_id ON agents(project_id)");
    actors.run("CREATE INDEX IF NOT EXISTS idx_agents_vault_id ON agents(vault_id)");
    return added;
  });
  if (columns.length === 0) return;
  bootstrapLogger.info("[Bootstrap] Repaired agents table - added missing columns", { columns });
}

/** Tasks from before actions existed cannot run any more and are given up. */
export function repairScheduledTasksTable(actors: QueryConnection): void {
  const table = ACTORS_TABLES.find(({ name }) => name === "scheduled_tasks")!;
  actors.transaction(() => {
    // Has to come before the checks below, since a rebuild that was cut short may have left the
    // table under another name.
    finishInterruptedRebuild(actors, table.name);
    if (!hasTable(actors, table.name) || hasColumn(actors, table.name, "action_id")) return;
    bootstrapLogger.info(
      "[Bootstrap] Repairing scheduled_tasks table - rebuilding with action_id/action_input/task_kind columns",
    );
    actors.run("DELETE FROM scheduled_task_executions");
    actors.run("DELETE FROM scheduled_tasks");
    actors.run(buildCreateTableSql({ ...table, name: "scheduled_tasks_new" }));
    // Dropping the table frees its name for the new one and removes its indexes with it, so they
    // are created again only after the renaming.
    actors.run("DROP TABLE scheduled_tasks");
    actors.run("ALTER TABLE scheduled_tasks_new RENAME TO scheduled_tasks");
    for (const index of buildCreateIndexSql(table)) actors.run(index);
    bootstrapLogger.info("[Bootstrap] Repaired scheduled_tasks table");
  });
}
