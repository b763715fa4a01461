/*
 * Defines projects, their members and the rules that decide what is in their scope, along with the
 * blocks that search rules have found. Everything here hangs on the project and is deleted with
 * it, and the project in turn is deleted with its own datastore.
 */
import type { TableDefinition } from "../../tables/table-definition.ts";
import {
  ownedBy,
  REQUIRED_INTEGER,
  REQUIRED_TEXT,
  ROW_ID,
  TEXT,
  textDefaultingTo,
  UNIQUE_TEXT,
  ZERO,
} from "./columns.ts";

export const project: TableDefinition = {
  name: "project",
  columns: {
    _id: ROW_ID,
    guid: UNIQUE_TEXT,
    name: REQUIRED_TEXT,
    description: TEXT,
    status: textDefaultingTo("active"),
    datastore_id: ownedBy("datastore"),
    ctime: REQUIRED_INTEGER,
    mtime: REQUIRED_INTEGER,
    metadata: TEXT,
  },
  indexes: {
    idx_project_guid: ["guid"],
    idx_project_status: ["status"],
    idx_project_ctime: ["ctime"],
    idx_project_datastore_id: ["datastore_id"],
  },
};

/**
 * `member_id` can name things of different types, so it has no reference: deleting the member
 * itself leaves this row.
 */
export const projectMember: TableDefinition = {
  name: "project_member",
  columns: {
    project_id: ownedBy("project"),
    member_type: REQUIRED_TEXT,
    member_id: REQUIRED_TEXT,
    added_at: REQUIRED_INTEGER,
    metadata: TEXT,
  },
  primaryKey: ["project_id", "member_type", "member_id"],
  indexes: {
    idx_project_member_type_id: ["member_type", "member_id"],
    idx_project_member_project_type: ["project_id", "member_type"],
    idx_project_member_project_id: ["project_id"],
  },
};

/**
 * The action is part of the unique columns, so one target can be both included and excluded by the
 * same project. A repeated rule with the same action fails.
 */
export const projectScopeRule: TableDefinition = {
  name: "project_scope_rule",
  columns: {
    _id: ROW_ID,
    project_id: ownedBy("project"),
    rule_type: REQUIRED_TEXT,
    action: REQUIRED_TEXT,
    target_id: REQUIRED_TEXT,
    priority: ZERO,
    created_at: REQUIRED_INTEGER,
    metadata: TEXT,
  },
  unique: [["project_id", "rule_type", "action", "target_id"]],
  indexes: {
    idx_psr_project: ["project_id"],
    idx_psr_target: ["rule_type", "target_id"],
    idx_psr_covering: ["project_id", "action", "rule_type", "target_id"],
  },
};

/**
 * The key leaves out the rule: a block that two searches find has one row, which is deleted with
 * the rule that it names.
 */
export const projectScopeSearchBlocks: TableDefinition = {
  name: "project_scope_search_blocks",
  columns: {
    project_id: ownedBy("project"),
    // Sources can have blocks of the same name.
    datastore_id: ownedBy("datastore"),
    block_source_uid: REQUIRED_TEXT,
    search_rule_id: ownedBy("project_scope_rule"),
    resolved_at: REQUIRED_INTEGER,
  },
  primaryKey: ["project_id", "datastore_id", "block_source_uid"],
  indexes: {
    idx_pssb_project: ["project_id"],
    idx_pssb_rule: ["search_rule_id"],
    idx_pssb_datastore: ["datastore_id"],
  },
};
