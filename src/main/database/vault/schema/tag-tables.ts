/*
 * Defines tags, what they are attached to, and what is kept of them when blocks are deleted.
 * Attachments to blocks and datastores have a table each and go with either side. Tombstones name
 * a block by datastore and source id rather than by row, so they outlast the block, but not its
 * datastore or the tag.
 */
import type { TableDefinition } from "../../tables/table-definition.ts";
import {
  outlives,
  ownedBy,
  REQUIRED_INTEGER,
  REQUIRED_TEXT,
  ROW_ID,
  TEXT,
  textDefaultingTo,
  UNIQUE_TEXT,
} from "./columns.ts";

/**
 * Shared by both attachment tables, so a column added here changes both. Tombstones repeat these
 * columns on their own, without the default for `source`.
 */
const MEMBERSHIP = { added_at: REQUIRED_INTEGER, source: textDefaultingTo("user"), metadata: TEXT };

/**
 * SQLite treats nulls as distinct in unique constraints: "Travel" can stand only once under the
 * same parent, but any number of times at the top level.
 */
export const tag: TableDefinition = {
  name: "tag",
  columns: {
    _id: ROW_ID,
    guid: UNIQUE_TEXT,
    name: REQUIRED_TEXT,
    description: TEXT,
    type: textDefaultingTo("user"),
    status: textDefaultingTo("active"),
    parent_id: outlives("tag"),
    color: TEXT,
    icon: TEXT,
    ctime: REQUIRED_INTEGER,
    mtime: REQUIRED_INTEGER,
    metadata: TEXT,
  },
  unique: [["name", "parent_id"]],
  indexes: {
    idx_tag_guid: ["guid"],
    idx_tag_parent_id: ["parent_id"],
    idx_tag_status: ["status"],
    idx_tag_type: ["type"],
    idx_tag_ctime: ["ctime"],
  },
};

/**
 * The key begins with the tag, so finding the tags of a given block needs the index on `block_id`.
 */
export const tagItemBlock: TableDefinition = {
  name: "tag_item_block",
  columns: { tag_id: ownedBy("tag"), block_id: ownedBy("block"), ...MEMBERSHIP },
  primaryKey: ["tag_id", "block_id"],
  indexes: {
    idx_tag_item_block_block: ["block_id"],
    idx_tag_item_block_added: ["added_at"],
    idx_tag_item_block_tag_id: ["tag_id"],
  },
};

export const tagItemDatastore: TableDefinition = {
  name: "tag_item_datastore",
  columns: { tag_id: ownedBy("tag"), datastore_id: ownedBy("datastore"), ...MEMBERSHIP },
  primaryKey: ["tag_id", "datastore_id"],
  indexes: {
    idx_tag_item_datastore_ds: ["datastore_id"],
    idx_tag_item_datastore_added: ["added_at"],
    idx_tag_item_datastore_tag_id: ["tag_id"],
  },
};

/** The tags of deleted blocks, by the blocks' lasting identity, for the case that a rewind brings them back. */
export const blockTagTombstone: TableDefinition = {
  name: "block_tag_tombstone",
  columns: {
    datastore_id: ownedBy("datastore"),
    block_source_uid: REQUIRED_TEXT,
    tag_id: ownedBy("tag"),
    added_at: REQUIRED_INTEGER,
    source: REQUIRED_TEXT,
    metadata: TEXT,
    tombstoned_at: REQUIRED_INTEGER,
  },
  primaryKey: ["datastore_id", "block_source_uid", "tag_id"],
};
