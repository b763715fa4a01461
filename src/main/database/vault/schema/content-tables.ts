/*
 * Declares the tables for imported content. Ownership runs from `datasource` to `datastore` to
 * `block`, and on to a block's dates and annotations, so deleting a row takes along all that lies
 * below it. The small tables of types and keys are shared and only referred to. The tables are
 * built while the module loads, some by helper functions at its end.
 */
import type { ColumnDefinition, TableDefinition } from "../../tables/table-definition.ts";
import {
  naming,
  ownedBy,
  REQUIRED_INTEGER,
  REQUIRED_TEXT,
  ROW_ID,
  TEXT,
  textDefaultingTo,
  UNIQUE_TEXT,
  ZERO,
} from "./columns.ts";

const AI_ACCESS = textDefaultingTo("allowed");
const CHANGE_TIMES = { ctime: REQUIRED_INTEGER, mtime: REQUIRED_INTEGER };

/**
 * These calls work above the helper's definition because function declarations are hoisted; as a
 * `const` arrow function it would not exist yet.
 */
export const blockDateTypes = lookupTable("block_date_types");
export const annotationBlockTypes = lookupTable("annotation_block_types");
export const annotationMarkTypes = lookupTable("annotation_mark_types");

export const datasource: TableDefinition = {
  name: "datasource",
  columns: { _id: ROW_ID, name: UNIQUE_TEXT, ...CHANGE_TIMES, metadata: TEXT, ai_access: AI_ACCESS },
};

export const datastore: TableDefinition = {
  name: "datastore",
  columns: {
    _id: ROW_ID,
    guid: UNIQUE_TEXT,
    name: REQUIRED_TEXT,
    description: REQUIRED_TEXT,
    status: REQUIRED_TEXT,
    ...CHANGE_TIMES,
    datasource: ownedBy("datasource"),
    source_domain: TEXT,
    source_uri: TEXT,
    metadata: TEXT,
    ai_access: AI_ACCESS,
  },
  indexes: {
    idx_datastore_datasource: ["datasource"],
    idx_datastore_source_uri: ["source_domain", "source_uri"],
    idx_datastore_status: ["status"],
  },
};

export const datastoreMetadataKeys: TableDefinition = {
  name: "datastore_metadata_keys",
  columns: { _id: ROW_ID, key: UNIQUE_TEXT },
};

/**
 * A datastore has at most one value for a key. The value itself may be null, which differs from
 * having no row.
 */
export const datastoreMetadata: TableDefinition = {
  name: "datastore_metadata",
  columns: { datastore: ownedBy("datastore"), key: naming("datastore_metadata_keys"), value: TEXT },
  unique: [["datastore", "key"]],
};

/**
 * Deleting a block deletes those that name it as container or root. Giving it another `_id` only
 * cuts the tie: if block 5 becomes 9, its children get null instead of following, and whoever
 * renumbers has to set them again.
 */
const ANCESTOR: ColumnDefinition = {
  type: "INTEGER",
  references: { table: "block", column: "_id", onDelete: "CASCADE", onUpdate: "SET NULL" },
};

/**
 * `source_uid` is indexed but not unique, so a search by it can find several rows. The triggers of
 * `block_entry` and of the full-text index hang on this table and react to changes of `container`,
 * `is_entry`, `metadata` and the texts.
 */
export const block: TableDefinition = {
  name: "block",
  columns: {
    _id: ROW_ID,
    source_uid: REQUIRED_TEXT,
    content: REQUIRED_TEXT,
    property_text: textDefaultingTo(""),
    sequence: REQUIRED_INTEGER,
    ...CHANGE_TIMES,
    structure_type: textDefaultingTo("sequence"),
    is_boundary: ZERO,
    is_entry: ZERO,
    datastore: ownedBy("datastore"),
    container: ANCESTOR,
    root_id: ANCESTOR,
    annotations_text: REQUIRED_TEXT,
    annotations_blocks: REQUIRED_TEXT,
    annotations_marks: REQUIRED_TEXT,
    metadata: TEXT,
    id_path: REQUIRED_TEXT,
    /** What one reads, where the content is something else. */
    searched_text: TEXT,
  },
  indexes: {
    idx_block_datastore: ["datastore"],
    idx_block_source_uid: ["source_uid"],
    idx_block_container: ["container"],
    idx_block_root_id: ["root_id"],
  },
};

/**
 * A block has one date of each type at most. The primary key serves searches by block, the index
 * those for a span of time within one type.
 */
export const blockDates: TableDefinition = {
  name: "block_dates",
  columns: { block: ownedBy("block"), type: naming("block_date_types"), date_value: REQUIRED_INTEGER },
  primaryKey: ["block", "type"],
  indexes: { idx_block_dates_type_value: ["type", "date_value"] },
};

export const annotationBlockIndex = annotationIndex("annotation_block_index", "annotation_block_types");
export const annotationMarkIndex = annotationIndex("annotation_mark_index", "annotation_mark_types");

function lookupTable(name: string): TableDefinition {
  return { name, columns: { _id: ROW_ID, type: UNIQUE_TEXT } };
}

/**
 * The name of the index derives from that of the table: `annotation_mark_index` gets
 * `idx_annotation_mark_index_block`. Nothing here is unique but the row's id, so a block may have
 * several rows of one type.
 */
function annotationIndex(name: string, types: string): TableDefinition {
  return {
    name,
    columns: { _id: ROW_ID, block: ownedBy("block"), type: naming(types) },
    indexes: { [`idx_${name}_block`]: ["block"] },
  };
}
