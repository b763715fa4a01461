/*
 * Marks which blocks are entries and maintains the indexes over blocks that navigation, mail
 * conversations, post threads and source ids rely on. The navigation index exists in two forms
 * under one name: version 15 creates the first, version 19 replaces it, and undoing 19 brings the
 * first back. It filters on is_entry, so the marking in version 14 has to come before it.
 */
import type { QueryConnection } from "../../../connection/query-connection.ts";
import { addMissingColumns } from "../../../migration/table-changes.ts";
import { VAULT_INDEXES } from "../../schema/vault-indexes.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { analyze, countRows } from "../schema-changes.ts";

const ENTITY_TYPE = "json_extract(metadata, '$.entity.type')";
/**
 * Without the fallback to an empty text, a missing subtype would make NOT LIKE yield NULL, and the
 * block would not be marked.
 */
const ENTITY_SUBTYPE = "coalesce(json_extract(metadata, '$.entity.subtype'), '')";

export const markEntryBlocks = defineVaultMigration({
  version: 14,
  description: "Browsable entries are marked among the blocks",
  up(connection) {
    addMissingColumns(connection, "block", ["is_entry INTEGER NOT NULL DEFAULT 0"]);
    // json_extract raises an error on malformed JSON, and CASE makes sure that json_valid is asked
    // first. Without an ELSE, invalid metadata gives NULL and isn't marked here. A Document
    // without a subtype is marked, one whose subtype contains "tool-result" isn't.
    connection.run(`
      UPDATE block SET is_entry = 1
      WHERE is_boundary = 1 AND CASE WHEN json_valid(metadata) THEN
        ${ENTITY_TYPE} IN ('Conversation', 'Chat', 'Event', 'Email')
        OR ${ENTITY_TYPE} = 'Note' AND ${ENTITY_SUBTYPE} NOT LIKE '%claude-project%'
        OR ${ENTITY_TYPE} = 'Document' AND ${ENTITY_SUBTYPE} NOT LIKE '%tool-result%'
        OR ${ENTITY_TYPE} = 'Contact' AND ${ENTITY_SUBTYPE} NOT LIKE '%account%'
      END`);
    // Takes boundaries at the top level that have no type, or whose metadata is NULL or not valid
    // JSON. A typed block turned down above stays unmarked, since its type isn't NULL.
    connection.run(`
      UPDATE block SET is_entry = 1
      WHERE is_boundary = 1 AND is_entry = 0 AND container IS NULL
        AND CASE WHEN json_valid(metadata) THEN ${ENTITY_TYPE} IS NULL ELSE true END`);
    connection.run(VAULT_INDEXES.idx_block_is_entry);
    logEntryShare(connection);
  },
});

export const indexNavigationTree = defineVaultMigration({
  version: 15,
  description: "Index for the navigation tree",
  up: createNavigationIndexWithoutFolders,
});

export const indexNavigationFolders = defineVaultMigration({
  version: 19,
  description: "Folders are part of the navigation tree",
  up(connection) {
    // The name stays taken until the old index is dropped, and SQLite can't change an index in
    // place.
    connection.run("DROP INDEX IF EXISTS idx_block_nav_tree");
    connection.run(VAULT_INDEXES.idx_block_nav_tree);
    analyze(connection, "block");
  },
  down(connection) {
    // The creation below uses IF NOT EXISTS, so without this drop it would silently keep the newer
    // form.
    connection.run("DROP INDEX IF EXISTS idx_block_nav_tree");
    createNavigationIndexWithoutFolders(connection);
  },
});

export const indexBlockSourceUids = defineVaultMigration({
  version: 25,
  description: "Index for finding blocks by their source id alone",
  up(connection) {
    connection.run("CREATE INDEX IF NOT EXISTS idx_block_source_uid ON block(source_uid)");
  },
});

export const indexMailConversations = defineVaultMigration({
  version: 37,
  description: "Index for the mails of a conversation",
  up(connection) {
    connection.run(VAULT_INDEXES.idx_block_mail_conversation);
  },
});

export const indexPostReplies = defineVaultMigration({
  version: 38,
  description: "Index for the posts of a thread",
  up(connection) {
    connection.run(VAULT_INDEXES.idx_block_post_reply);
  },
});

function createNavigationIndexWithoutFolders(connection: QueryConnection): void {
  // Sorted by time within a datastore, so the newest come first without a separate sort. SQLite
  // uses a partial index only for queries whose conditions imply its own.
  connection.run(`
    CREATE INDEX IF NOT EXISTS idx_block_nav_tree ON block(datastore, mtime DESC)
    WHERE is_boundary = 1 AND (is_entry = 1 OR container IS NULL)`);
  analyze(connection, "block");
}

function logEntryShare(connection: QueryConnection): void {
  const blocks = countRows(connection, "block");
  const entries = countRows(connection, "block", "is_entry = 1");
  const boundaries = countRows(connection, "block", "is_boundary = 1");
  // An empty vault would otherwise divide 0 by 0 and log NaN. With 3 entries among 8 blocks this
  // gives "37.5".
  const percent = blocks === 0 ? "0.0" : ((100 * entries) / blocks).toFixed(1);
  console.info(
    `[VaultMigration] ${entries} of ${blocks} blocks (${percent}%) are entries, ${boundaries} are boundaries`,
  );
}
