/*
 * Defines the table of files that were seen as candidates for an import, with what became of each.
 */
import type { TableDefinition } from "../../tables/table-definition.ts";
import { INTEGER, REQUIRED_INTEGER, REQUIRED_TEXT, ROW_ID, TEXT, ZERO } from "./columns.ts";

/**
 * Neither index is unique: the same content may lie at several paths. Path, size and modification
 * time together find a row without hashing the file.
 */
export const inboxCandidate: TableDefinition = {
  name: "inbox_candidate",
  columns: {
    _id: ROW_ID,
    content_sha256: REQUIRED_TEXT,
    artifact_path: REQUIRED_TEXT,
    size_bytes: REQUIRED_INTEGER,
    mtime_ms: REQUIRED_INTEGER,
    status: REQUIRED_TEXT,
    datasource: TEXT,
    datastore_guid: TEXT,
    import_id: TEXT,
    error: TEXT,
    first_seen_ms: REQUIRED_INTEGER,
    last_seen_ms: REQUIRED_INTEGER,
    imported_at_ms: INTEGER,
    dismissed: ZERO,
  },
  indexes: {
    idx_inbox_candidate_sha: ["content_sha256"],
    idx_inbox_candidate_fastpath: ["artifact_path", "size_bytes", "mtime_ms"],
  },
};
