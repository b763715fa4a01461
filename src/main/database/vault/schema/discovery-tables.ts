/*
 * Declares the tables for scans that look for importable sources. Each scan owns its findings,
 * which go with it, while provenance is kept per path and outlasts any scan. Datastores are named
 * by guid without a reference, so these rows stay unchanged when a datastore is deleted.
 */
import type { TableDefinition } from "../../tables/table-definition.ts";
import {
  INTEGER,
  ownedBy,
  REQUIRED_INTEGER,
  REQUIRED_TEXT,
  ROW_ID,
  TEXT,
  textDefaultingTo,
  UNIQUE_TEXT,
  ZERO,
} from "./columns.ts";

/**
 * A row needs only its paths and start time: it then counts as scanning, with both counters at 0
 * and no end.
 */
export const discoveryScan: TableDefinition = {
  name: "discovery_scan",
  columns: {
    _id: ROW_ID,
    root_paths: REQUIRED_TEXT,
    status: textDefaultingTo("scanning"),
    scanned_count: ZERO,
    found_count: ZERO,
    started_ms: REQUIRED_INTEGER,
    ended_ms: INTEGER,
  },
  indexes: { idx_discovery_scan_status: ["status"] },
};

/**
 * A path has one row, however often it is seen. The hash isn't unique, as the same content may lie
 * at several paths.
 */
export const discoveryProvenance: TableDefinition = {
  name: "discovery_provenance",
  columns: {
    _id: ROW_ID,
    source_path: UNIQUE_TEXT,
    content_sha256: REQUIRED_TEXT,
    datasource: REQUIRED_TEXT,
    datastore_guid: TEXT,
    imported_sha256: TEXT,
    size_bytes: REQUIRED_INTEGER,
    mtime_ms: REQUIRED_INTEGER,
    detection_confidence: REQUIRED_TEXT,
    first_seen_ms: REQUIRED_INTEGER,
    last_seen_ms: REQUIRED_INTEGER,
    imported_at_ms: INTEGER,
    ignored_at_ms: INTEGER,
  },
  indexes: { idx_discovery_provenance_content_sha256: ["content_sha256"] },
};

/**
 * A path occurs once per scan, but again in later scans. Unlike in the provenance, the hash may be
 * missing here.
 */
export const discoveryFinding: TableDefinition = {
  name: "discovery_finding",
  columns: {
    _id: ROW_ID,
    scan_id: ownedBy("discovery_scan"),
    source_path: REQUIRED_TEXT,
    datasource: REQUIRED_TEXT,
    state: REQUIRED_TEXT,
    content_sha256: TEXT,
    size_bytes: REQUIRED_INTEGER,
    mtime_ms: REQUIRED_INTEGER,
    target_datastore_guid: TEXT,
    target_datastore_name: TEXT,
    match_method: REQUIRED_TEXT,
    confidence: REQUIRED_TEXT,
    selected: ZERO,
    apply_status: textDefaultingTo("pending"),
    apply_import_id: TEXT,
    error: TEXT,
  },
  unique: [["scan_id", "source_path"]],
  indexes: { idx_discovery_finding_scan_state: ["scan_id", "state"] },
};
