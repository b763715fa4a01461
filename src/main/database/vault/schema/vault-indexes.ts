import { PACKAGE_EVENT_TABLES } from "./event-tables.ts";

/**
 * What the navigation tree lists: boundaries that are entries, top-level blocks or folders. A query must repeat this
 * condition word for word and name the index (`INDEXED BY idx_block_nav_tree`), or SQLite reads the whole table.
 */
export const NAVIGATION_CONDITION = `is_boundary = 1 AND (is_entry = 1 OR container IS NULL OR
  CASE WHEN metadata IS NOT NULL AND json_valid(metadata)
    THEN json_extract(metadata, '$.shape[0]') = 'structural'
      AND json_extract(metadata, '$.shape[1]') = 'container'
      AND json_extract(metadata, '$.shape[2]') = 'folder'
    ELSE 0 END)`;

/** What counts as a bookmark. Filters on bookmarks repeat it word for word before their own conditions. */
export const BOOKMARK_CONDITION = `metadata IS NOT NULL AND json_valid(metadata) AND (
  json_extract(metadata, '$.entity.type') = 'Bookmark' OR json_extract(metadata, '$.shape[2]') = 'bookmark')`;

/** Mails, as a query for them must write it to use the index of their conversations. */
export const MAIL_CONDITION = `is_entry = 1 AND metadata IS NOT NULL AND json_valid(metadata)
  AND json_extract(metadata, '$.entity.type') = 'Email'`;

/**
 * What the mails of a conversation have in common: the name that their service gave it. Most archives give each mail one
 * of its own, and then it is the mail with which the conversation began. Null where nothing tells.
 */
export const MAIL_CONVERSATION = `CASE json_extract(metadata, '$.entity.properties.thread_id')
  WHEN 'thread_' || json_extract(metadata, '$.entity.properties.message_id') THEN nullif(trim(coalesce(
    json_extract(metadata, '$.entity.properties.references[0]'),
    json_extract(metadata, '$.entity.properties.in_reply_to'),
    json_extract(metadata, '$.entity.properties.message_id')), '<>'), '')
  ELSE json_extract(metadata, '$.entity.properties.thread_id') END`;

/** Posts that answer others, as a query for them must write it to use their index. Few other texts get beyond the first. */
export const POST_REPLY_CONDITION = `instr(metadata, '"reply_to":') AND json_valid(metadata)
  AND json_extract(metadata, '$.entity.type') = 'Post'`;

/** The id in their source of the post that is answered. */
export const ANSWERED_POST = "json_extract(metadata, '$.entity.properties.reply_to')";

/** Hardly any document goes deeper. */
export const DEEP_BLOCK_LEVEL = 100;

/** Blocks that lie deeper. The text of so many ids is long, which spares reading that of all other blocks. */
export const DEEP_BLOCK_CONDITION = `length(id_path) > ${3 * DEEP_BLOCK_LEVEL} AND json_valid(id_path)
  AND json_array_length(id_path) > ${DEEP_BLOCK_LEVEL}`;

/** Stands in the metadata of a table. */
export const TABLE = '"blockType":"table"';

/** Stands in the metadata of a row or a cell. The text of their table holds theirs. */
export const TABLE_PART = '"blockType":"table-';
export const TABLE_PART_CONDITION = `instr(metadata, '${TABLE_PART}')`;

/** What ChatGPT is told or remembers of somebody, which its exports repeat in each conversation. */
export const INSTRUCTION_CONDITION = `(instr(metadata, '"message_type":"user_editable_context"')
  OR instr(metadata, '"message_type":"model_editable_context"'))`;

/** The indexes that a table's definition cannot express, or that are faster to build once the rows are there. */
export const VAULT_INDEXES = {
  idx_block_datastore_source_uid:
    "CREATE INDEX IF NOT EXISTS idx_block_datastore_source_uid ON block(datastore, source_uid)",
  idx_block_container_sequence:
    "CREATE INDEX IF NOT EXISTS idx_block_container_sequence ON block(container, sequence)",
  idx_block_datastore_mtime:
    "CREATE INDEX IF NOT EXISTS idx_block_datastore_mtime ON block(datastore, mtime DESC)",
  idx_block_is_boundary: "CREATE INDEX IF NOT EXISTS idx_block_is_boundary ON block(is_boundary)",
  idx_block_is_entry:
    "CREATE INDEX IF NOT EXISTS idx_block_is_entry ON block(datastore, is_entry, mtime DESC) WHERE is_entry = 1",
  idx_block_nav_tree: `CREATE INDEX IF NOT EXISTS idx_block_nav_tree ON block(datastore, mtime DESC)
    WHERE ${NAVIGATION_CONDITION}`,
  idx_event_ctime: "CREATE INDEX IF NOT EXISTS idx_event_ctime ON event(ctime DESC)",
  // The history of a datastore begins with these. Scheduled updates leave thousands of events.
  idx_event_import_datastore_guid:
    "CREATE INDEX IF NOT EXISTS idx_event_import_datastore_guid ON event_import(datastore_guid)",
  idx_event_update_datastore_guid:
    "CREATE INDEX IF NOT EXISTS idx_event_update_datastore_guid ON event_update(datastore_guid)",
  idx_event_delete_datastore_guid:
    "CREATE INDEX IF NOT EXISTS idx_event_delete_datastore_guid ON event_delete(datastore_guid)",
  idx_event_reparse_datastore_guid:
    "CREATE INDEX IF NOT EXISTS idx_event_reparse_datastore_guid ON event_reparse(datastore_guid)",
  idx_event_rewind_datastore_guid:
    "CREATE INDEX IF NOT EXISTS idx_event_rewind_datastore_guid ON event_rewind(datastore_guid)",
  idx_datasource_ai_access: "CREATE INDEX IF NOT EXISTS idx_datasource_ai_access ON datasource(ai_access)",
  idx_datastore_ai_access: "CREATE INDEX IF NOT EXISTS idx_datastore_ai_access ON datastore(ai_access)",
  idx_aug_active_job: `CREATE UNIQUE INDEX IF NOT EXISTS idx_aug_active_job
    ON augmentation_jobs(augmentation_type, datastore_guid)
    WHERE status IN ('pending', 'running', 'pending_resume', 'paused')`,
  idx_block_mtime: "CREATE INDEX IF NOT EXISTS idx_block_mtime ON block(mtime DESC)",
  idx_block_entry_mtime:
    "CREATE INDEX IF NOT EXISTS idx_block_entry_mtime ON block(mtime DESC) WHERE is_entry = 1",
  idx_block_nav_mtime: `CREATE INDEX IF NOT EXISTS idx_block_nav_mtime ON block(mtime DESC)
    WHERE ${NAVIGATION_CONDITION}`,
  idx_block_ctime: "CREATE INDEX IF NOT EXISTS idx_block_ctime ON block(ctime DESC, is_entry, mtime)",
  // For the times of blocks that are known by their ids. The rows themselves are spread over the whole file.
  idx_block_id_ctime: "CREATE INDEX IF NOT EXISTS idx_block_id_ctime ON block(_id, ctime)",
  idx_block_datastore_ctime:
    "CREATE INDEX IF NOT EXISTS idx_block_datastore_ctime ON block(datastore, ctime DESC)",
  idx_block_top_level: `CREATE INDEX IF NOT EXISTS idx_block_top_level
    ON block(datastore, sequence, mtime, ctime) WHERE container IS NULL`,
  idx_block_nav_children: `CREATE INDEX IF NOT EXISTS idx_block_nav_children
    ON block(container, datastore, sequence, mtime, ctime) WHERE ${NAVIGATION_CONDITION}`,
  idx_block_deep: `CREATE INDEX IF NOT EXISTS idx_block_deep ON block(root_id) WHERE ${DEEP_BLOCK_CONDITION}`,
  idx_block_bookmark: `CREATE INDEX IF NOT EXISTS idx_block_bookmark ON block(datastore)
    WHERE ${BOOKMARK_CONDITION}`,
  idx_block_mail_conversation: `CREATE INDEX IF NOT EXISTS idx_block_mail_conversation ON block(${MAIL_CONVERSATION})
    WHERE ${MAIL_CONDITION}`,
  idx_block_post_reply: `CREATE INDEX IF NOT EXISTS idx_block_post_reply ON block(datastore, ${ANSWERED_POST})
    WHERE ${POST_REPLY_CONDITION}`,
  idx_block_table_part: `CREATE INDEX IF NOT EXISTS idx_block_table_part ON block(_id)
    WHERE ${TABLE_PART_CONDITION}`,
  idx_block_instruction: `CREATE INDEX IF NOT EXISTS idx_block_instruction ON block(_id)
    WHERE ${INSTRUCTION_CONDITION}`,
} as const;

/** A datastore's packages are numbered; any number of its events may have written none. */
export const EVENT_SEQUENCE_INDEXES: Readonly<Record<string, string>> = Object.fromEntries(
  PACKAGE_EVENT_TABLES.map(({ name }) => [
    `uq_${name}_datastore_sequence`,
    `CREATE UNIQUE INDEX IF NOT EXISTS uq_${name}_datastore_sequence
      ON ${name}(datastore_guid, event_sequence) WHERE event_sequence IS NOT NULL`,
  ]),
);
