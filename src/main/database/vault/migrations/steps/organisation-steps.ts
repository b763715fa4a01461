/*
 * Moves a vault from collections to tags, and from project members to scope rules, and later ties
 * finds and collection items to their datastore. Where the former tables had looser keys, the
 * steps either convert what is unambiguous or pick by a fixed rule. Some constants describe former
 * tables, so that an old version is built as it was, whatever the present definitions say. They
 * are read when a step runs, which is why they may stand below the steps.
 */
import type { QueryConnection } from "../../../connection/query-connection.ts";
import { addMissingColumns, hasColumn, hasTable } from "../../../migration/table-changes.ts";
import type { TableDefinition } from "../../../tables/table-definition.ts";
import { createTable } from "../../schema/create-vault-schema.ts";
import {
  project,
  projectMember,
  projectScopeRule,
  projectScopeSearchBlocks,
} from "../../schema/project-tables.ts";
import { tag, tagItemBlock, tagItemDatastore } from "../../schema/tag-tables.ts";
import { VAULT_INDEXES } from "../../schema/vault-indexes.ts";
import { VAULT_VIEWS } from "../../schema/vault-views.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { countRows, dropTables, withoutColumns } from "../schema-changes.ts";

export const createProjects = defineVaultMigration({
  version: 4,
  description: "Projects and their members",
  up(connection) {
    createTable(connection, project);
    createTable(connection, projectMember);
  },
});

export const replaceCollectionsByTags = defineVaultMigration({
  version: 5,
  description: "Tags take the place of collections",
  up(connection) {
    // The index below enforces the pair of name and parent in place of the constraint in the
    // definition.
    createTable(connection, { ...tag, unique: [] });
    connection.run("CREATE UNIQUE INDEX IF NOT EXISTS idx_tag_name_parent ON tag(name, parent_id)");
    createTable(connection, tagItemBlock);
    createTable(connection, tagItemDatastore);
    for (const [view, query] of Object.entries(TAG_VIEWS)) {
      connection.run(`CREATE VIEW IF NOT EXISTS ${view} AS ${query}`);
    }
    // Tables that refer to `collection` go before it. Their rows are not carried over into tags.
    dropTables(
      connection,
      "collection_item_collection",
      "collection_item_datastore",
      "collection_item_block",
      "collection",
    );
  },
  down(connection) {
    // Reversed, so v_tag_counts goes before v_tag_members_all, from which it reads.
    for (const view of Object.keys(TAG_VIEWS).reverse()) connection.run(`DROP VIEW IF EXISTS ${view}`);
    dropTables(connection, "tag_item_datastore", "tag_item_block", "tag");
    // Brings back the tables but not their contents: collections are empty after going back.
    for (const statement of FORMER_COLLECTION_TABLES) connection.run(statement);
  },
});

export const createProjectScopes = defineVaultMigration({
  version: 9,
  description: "Rules decide what a project may see",
  up(connection) {
    createTable(connection, { ...projectScopeRule, unique: [] });
    // Must exist before members are turned into rules: INSERT OR IGNORE there relies on it to drop
    // duplicates.
    connection.run(`
      CREATE UNIQUE INDEX IF NOT EXISTS uq_project_scope_rule
      ON project_scope_rule(project_id, rule_type, action, target_id)`);
    createTable(connection, FORMER_SEARCH_BLOCKS);
    for (const table of ["datasource", "datastore"]) {
      // Existing sources get 'allowed', so the upgrade by itself shuts none of them out.
      addMissingColumns(connection, table, ["ai_access TEXT NOT NULL DEFAULT 'allowed'"]);
    }
    connection.run(VAULT_INDEXES.idx_datasource_ai_access);
    connection.run(VAULT_INDEXES.idx_datastore_ai_access);
    // On a second run the table already has its other name, so members are not converted twice.
    if (hasTable(connection, "project_member")) turnMembersIntoRules(connection);
    connection.run(VAULT_VIEWS.v_project_scope_datastores);
  },
  down(connection) {
    connection.run("DROP VIEW IF EXISTS v_project_scope_datastores");
    // Restores the members as they were at the upgrade. Rules are dropped below, so changes made
    // to them since are lost.
    if (hasTable(connection, "project_member_deprecated")) {
      connection.run("ALTER TABLE project_member_deprecated RENAME TO project_member");
    }
    dropTables(connection, "project_scope_search_blocks", "project_scope_rule");
  },
});

/**
 * Until then, two sources could not both have a block of the same name among the finds. Which of them was meant can't be
 * told any more: the next run of the search finds it again.
 */
export const nameSourcesOfFinds = defineVaultMigration({
  version: 41,
  description: "What the searches of projects find is known by its source as well",
  up(connection) {
    const table = projectScopeSearchBlocks.name;
    // Decides between three cases: a missing table is just created, one that has `datastore_id` is
    // kept, and one without it is rebuilt with its rows.
    const isFormer = hasTable(connection, table) && !hasColumn(connection, table, "datastore_id");
    if (isFormer) {
      // A find is kept if the blocks of its name are all in one datastore. Found in datastore 4
      // alone, min and max are both 4 and it gets 4; found in 4 and 7, they differ and it is left
      // out, as is a find whose block no longer exists. Grouping by the former primary key makes
      // `found.*` the same in each row of a group.
      connection.run(`
        CREATE TEMP TABLE former_find AS SELECT found.*, min(block.datastore) AS datastore_id
        FROM ${table} AS found JOIN block ON block.source_uid = found.block_source_uid
        GROUP BY found.project_id, found.block_source_uid HAVING min(block.datastore) = max(block.datastore)`);
      // The finds are in the temporary table by now, and the name has to be free for the new
      // definition.
      dropTables(connection, table);
    }
    createTable(connection, projectScopeSearchBlocks);
    if (!isFormer) return;
    // Named columns are needed because `datastore_id` comes last in former_find, wherever the new
    // table has it.
    const columns = Object.keys(projectScopeSearchBlocks.columns).join(", ");
    connection.run(`INSERT INTO ${table} (${columns}) SELECT ${columns} FROM former_find`);
    // A temporary table lasts as long as the connection, beyond this step.
    connection.run("DROP TABLE temp.former_find");
  },
});

/** Until then, an item showed the first entry of its name, whichever source that is from. */
export function nameSourcesOfItems(connection: QueryConnection): void {
  // With foreign keys enforced, SQLite adds a column with REFERENCES only if its default is NULL.
  addMissingColumns(connection, "vault_collection_item", [
    "datastore_id INTEGER REFERENCES datastore(_id) ON DELETE SET NULL",
  ]);
  // Takes the block with the lowest id whose datastore is not being deleted. If block 12 is in a
  // datastore marked 'deleting' and block 30 in datastore 4, the item gets 4; without a match it
  // stays NULL. CROSS JOIN makes SQLite keep the written order, blocks first and then their
  // datastore. Items that already have a source are left as they are.
  connection.run(`
    UPDATE vault_collection_item SET datastore_id = (
      SELECT datastore._id FROM block CROSS JOIN datastore ON datastore._id = block.datastore
      WHERE block.source_uid = block_source_uid AND datastore.status <> 'deleting' ORDER BY block._id LIMIT 1)
    WHERE datastore_id IS NULL`);
}

/**
 * Its key holds one find per project and block name, which is what nameSourcesOfFinds later has to
 * sort out.
 */
const FORMER_SEARCH_BLOCKS: TableDefinition = {
  ...withoutColumns(projectScopeSearchBlocks, "datastore_id"),
  primaryKey: ["project_id", "block_source_uid"],
  indexes: { idx_pssb_project: ["project_id"], idx_pssb_rule: ["search_rule_id"] },
};

/** What belonged to a project before there were rules. */
export const RULES_FROM_MEMBERS = `
  INSERT OR IGNORE INTO project_scope_rule (project_id, rule_type, action, target_id, priority, created_at)
  SELECT project_id, iif(member_type = 'search', 'saved_search', 'datastore'), 'include', member_id, 0, added_at
  FROM project_member WHERE member_type IN ('datastore', 'search')`;

/**
 * A member of type 'search' becomes a rule of type 'saved_search'; a datastore keeps its type.
 * Other member types give no rule and are not counted.
 */
function turnMembersIntoRules(connection: QueryConnection): void {
  const members = countRows(connection, "project_member", "member_type IN ('datastore', 'search')");
  connection.run(RULES_FROM_MEMBERS);
  // Counts the whole rule table, so the comparison presumes it was empty before. Five members and
  // four rules then mean one duplicate.
  const rules = countRows(connection, "project_scope_rule");
  if (rules < members) {
    console.warn(`[VaultMigration] ${members - rules} project members were duplicates and gave no rule`);
  } else {
    console.info(`[VaultMigration] ${rules} project members became rules`);
  }
  // Renamed rather than dropped, so that going back can restore it.
  connection.run("ALTER TABLE project_member RENAME TO project_member_deprecated");
}

/**
 * Object order is creation order, and v_tag_counts reads the view before it. v_block_tags shows
 * active tags, while the counts cover tags of any status. The hierarchy starts at depth 0 and
 * follows children while the parent's depth is below 10, so depth 10 is the deepest shown; a path
 * reads like `A > B`.
 */
const TAG_VIEWS = {
  v_tag_members_all: `
    SELECT tag_id, 'block' AS member_type, block_id AS member_id, added_at, source FROM tag_item_block
    UNION ALL
    SELECT tag_id, 'datastore', datastore_id, added_at, source FROM tag_item_datastore`,
  v_tag_counts: `
    SELECT tag_id,
      count(*) FILTER (WHERE member_type = 'block') AS block_count,
      count(*) FILTER (WHERE member_type = 'datastore') AS datastore_count,
      count(*) AS total_count
    FROM v_tag_members_all GROUP BY tag_id`,
  v_block_tags: `
    SELECT item.block_id, tag._id AS tag_id, tag.guid AS tag_guid, tag.name AS tag_name, tag.color AS tag_color,
      tag.icon AS tag_icon, item.added_at, item.source
    FROM tag_item_block AS item JOIN tag ON tag._id = item.tag_id WHERE tag.status = 'active'`,
  v_tag_hierarchy: `
    WITH RECURSIVE hierarchy(tag_id, tag_name, parent_id, depth, path) AS (
      SELECT _id, name, parent_id, 0, name FROM tag WHERE parent_id IS NULL
      UNION ALL
      SELECT tag._id, tag.name, tag.parent_id, depth + 1, path || ' > ' || tag.name
      FROM tag JOIN hierarchy ON tag.parent_id = hierarchy.tag_id WHERE depth < 10
    )
    SELECT tag_id, tag_name, parent_id, depth, path FROM hierarchy`,
};

/**
 * `collection` comes first because the other three refer to it.
 */
const FORMER_COLLECTION_TABLES = [
  `CREATE TABLE IF NOT EXISTS collection (
    _id INTEGER PRIMARY KEY AUTOINCREMENT,
    guid TEXT NOT NULL UNIQUE,
    name TEXT NOT NULL,
    description TEXT NOT NULL,
    type TEXT NOT NULL,
    status TEXT NOT NULL,
    ctime INTEGER NOT NULL,
    mtime INTEGER NOT NULL,
    metadata TEXT NOT NULL
  )`,
  `CREATE TABLE IF NOT EXISTS collection_item_block (
    collection INTEGER NOT NULL REFERENCES collection(_id) ON DELETE CASCADE,
    block INTEGER NOT NULL REFERENCES block(_id) ON DELETE CASCADE,
    added_time INTEGER NOT NULL,
    PRIMARY KEY (collection, block)
  )`,
  `CREATE TABLE IF NOT EXISTS collection_item_datastore (
    collection INTEGER NOT NULL REFERENCES collection(_id) ON DELETE CASCADE,
    datastore INTEGER NOT NULL REFERENCES datastore(_id) ON DELETE CASCADE,
    added_time INTEGER NOT NULL,
    PRIMARY KEY (collection, datastore)
  )`,
  `CREATE TABLE IF NOT EXISTS collection_item_collection (
    collection_group INTEGER NOT NULL REFERENCES collection(_id) ON DELETE CASCADE,
    collection_member INTEGER NOT NULL REFERENCES collection(_id) ON DELETE CASCADE,
    added_time INTEGER NOT NULL,
    PRIMARY KEY (collection_group, collection_member)
  )`,
];
