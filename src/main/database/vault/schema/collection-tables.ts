/*
 * Declares the tables for collections of blocks, for their items and for their links to projects.
 * Items and links go when their collection is deleted. Items name blocks by `block_source_uid`
 * rather than by row, so that they stay when a block's row goes.
 */
import type { TableDefinition } from "../../tables/table-definition.ts";
import {
  INTEGER,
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
 * `origin_project_id` is a plain number without a reference: it keeps its value when that project
 * is deleted.
 */
export const vaultCollection: TableDefinition = {
  name: "vault_collection",
  columns: {
    _id: ROW_ID,
    guid: UNIQUE_TEXT,
    name: REQUIRED_TEXT,
    intent: TEXT,
    status: textDefaultingTo("active"),
    origin_project_id: INTEGER,
    origin_scope_snapshot: TEXT,
    created_by_actor: REQUIRED_TEXT,
    ctime: REQUIRED_INTEGER,
    mtime: REQUIRED_INTEGER,
    metadata: TEXT,
  },
  indexes: {
    idx_vault_collection_guid: ["guid"],
    idx_vault_collection_status: ["status"],
    idx_vault_collection_origin_project_id: ["origin_project_id"],
  },
};

/**
 * A block can be in a collection once. A row with `tombstoned_at` set still takes up that pair, so
 * putting the block in again has to reuse the row. Positions aren't unique: two items may share
 * one, and moving items needs no spare numbers.
 */
export const vaultCollectionItem: TableDefinition = {
  name: "vault_collection_item",
  columns: {
    _id: ROW_ID,
    collection_id: ownedBy("vault_collection"),
    block_source_uid: REQUIRED_TEXT,
    position: REQUIRED_INTEGER,
    state: textDefaultingTo("live"),
    tombstoned_at: INTEGER,
    added_at: REQUIRED_INTEGER,
    added_by_actor: REQUIRED_TEXT,
    /** The source from which the entry was put in, where that is known. */
    datastore_id: outlives("datastore"),
  },
  unique: [["collection_id", "block_source_uid"]],
  indexes: {
    idx_vault_collection_item_collection_id: ["collection_id"],
    idx_vault_collection_item_collection_position: ["collection_id", "position"],
  },
};

/**
 * The primary key begins with the project, so finding the projects of a collection needs the index
 * of its own.
 */
export const vaultCollectionProject: TableDefinition = {
  name: "vault_collection_project",
  columns: {
    project_id: ownedBy("project"),
    collection_id: ownedBy("vault_collection"),
    linked_at: REQUIRED_INTEGER,
  },
  primaryKey: ["project_id", "collection_id"],
  indexes: { idx_vault_collection_project_collection_id: ["collection_id"] },
};
