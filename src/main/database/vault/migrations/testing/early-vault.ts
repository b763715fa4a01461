import type { QueryConnection } from "../../../connection/query-connection.ts";
import { hasTable } from "../../../migration/table-changes.ts";
import { applyVaultMigration } from "../apply-vault-migration.ts";
import { createWorkerDatabaseApiShim } from "../migrate-vault-batch.ts";
import { selectPendingVaultMigrations } from "../vault-migrations.ts";
import { FIRST_VAULT_SCHEMA } from "./first-vault-schema.ts";

type Row = Readonly<Record<string, string | number | null>>;

/** Makes the empty database a vault of this schema version, from 0 on. */
export function buildEarlyVault(connection: QueryConnection, version: number): void {
  connection.raw.exec(FIRST_VAULT_SCHEMA);
  const databaseApi = createWorkerDatabaseApiShim(connection);
  for (const migration of selectPendingVaultMigrations(0, version)) {
    applyVaultMigration(migration, databaseApi, "");
  }
  if (version < 35 && hasTable(connection, "fts_block")) indexOnEveryUpdate(connection);
  if (version < 45 && hasTable(connection, "vault_collection_item")) {
    connection.run("ALTER TABLE vault_collection_item DROP COLUMN datastore_id");
  }
}

/** Fills every table that the vault has, as far as its version knows the columns. */
export function fillEarlyVault(connection: QueryConnection): void {
  for (const [table, rows] of Object.entries(ROWS)) {
    const columns = connection.all<{ name: string }>("SELECT name FROM pragma_table_info(?)", table);
    const known = new Set(columns.map(({ name }) => name));
    if (known.size === 0) continue;
    for (const row of rows) {
      const entries = Object.entries(row).filter(([column]) => known.has(column));
      const names = entries.map(([column]) => column);
      const values = entries.map(([, value]) => value);
      connection.run(`INSERT INTO ${table} (${names}) VALUES (${values.map(() => "?")})`, ...values);
    }
  }
}

/** As the trigger was at first. */
function indexOnEveryUpdate(connection: QueryConnection): void {
  const { sql } = connection.get<{ sql: string }>("SELECT sql FROM sqlite_master WHERE name = 'block_au'")!;
  connection.run("DROP TRIGGER block_au");
  connection.run(sql.replace(/AFTER UPDATE OF .* ON block/, "AFTER UPDATE ON block"));
}

const TIMES = { ctime: 1_600_000_000_000, mtime: 1_700_000_000_000 };
const STORED = { ...TIMES, metadata: null };
const IMPORTED = { added_blocks: 5, added_root_blocks: 3, word_count: 12, character_count: 80 };
const COMPARED = {
  unchanged_blocks: 4,
  changed_blocks: 1,
  deleted_blocks: 0,
  unchanged_root_blocks: 2,
  changed_root_blocks: 1,
  deleted_root_blocks: 0,
};
const OF_MAIL = { datastore: 1, datastore_guid: "mail-guid" };

function packageOf(sequence: number): Row {
  const event_package_path = `vault://vault-1/datastores/mail-guid/events/${sequence}/metadata.json`;
  return {
    event_sequence: sequence,
    no_package: 0,
    event_package_path,
    metadata: '{"datastoreName":"Mail"}',
  };
}

function blockRow(_id: number, content: string, more: Row = {}): Row {
  return {
    _id,
    source_uid: `uid-${_id}`,
    content,
    sequence: _id,
    ...TIMES,
    structure_type: "tree",
    is_boundary: 1,
    datastore: 1,
    container: null,
    root_id: null,
    annotations_text: content,
    annotations_blocks: "[]",
    annotations_marks: "[]",
    metadata: null,
    id_path: `["uid-${_id}"]`,
    ...more,
  };
}

/** In the order of their references. */
const ROWS: Readonly<Record<string, readonly Row[]>> = {
  block_date_types: [{ _id: 1, type: "sent" }],
  annotation_block_types: [{ _id: 1, type: "heading" }],
  annotation_mark_types: [{ _id: 1, type: "link" }],
  schedule_type: [{ _id: 1, type: "daily" }],
  schedule_status: [{ _id: 1, status: "on" }],
  schedule: [{ _id: 1, guid: "schedule", name: "Nightly", type: 1, status: 1, ...STORED }],
  datasource: [
    { _id: 1, name: "mail", ...STORED },
    { _id: 2, name: "project-1", ...STORED },
  ],
  datastore: [
    { _id: 1, guid: "mail-guid", name: "Mail", description: "", status: "active", ...STORED, datasource: 1 },
    { _id: 2, guid: "book-guid", name: "Book", description: "", status: "active", ...STORED, datasource: 2 },
  ],
  datastore_metadata_keys: [{ _id: 1, key: "icon" }],
  datastore_metadata: [{ datastore: 1, key: 1, value: "envelope" }],
  block: [
    blockRow(1, "Letter from Grandmother", {
      property_text: "Agatha Winterbottom",
      metadata: '{"entity":{"type":"Email","properties":{"from":"Agatha Winterbottom"}}}',
    }),
    blockRow(2, "Dear child, the plums are ripe", { is_boundary: 0, container: 1, root_id: 1 }),
    blockRow(3, "Receipt for a bicycle"),
    blockRow(4, "Agent notes", { metadata: '{"entity":{"type":"Note","subtype":"my-Claude-Project"}}' }),
    blockRow(5, "Folder", {
      container: 3,
      root_id: 3,
      metadata: '{"shape":["structural","container","folder"]}',
    }),
  ],
  block_dates: [{ block: 1, type: 1, date_value: 1_500_000_000_000 }],
  annotation_block_index: [{ _id: 1, block: 2, type: 1 }],
  annotation_mark_index: [{ _id: 1, block: 2, type: 1 }],
  event: [1, 2, 3, 5, 6, 7, 8].map((_id) => ({ _id, guid: `event-${_id}`, type: 1, ctime: _id })),
  event_import: [{ event_id: 1, ...OF_MAIL, ...IMPORTED, ...packageOf(1) }],
  event_update: [{ event_id: 2, ...OF_MAIL, ...IMPORTED, ...COMPARED, ...packageOf(2) }],
  event_delete: [{ event_id: 3, datastore_guid: "gone", deleted_blocks: 9, deleted_root_blocks: 1 }],
  event_reparse: [
    {
      event_id: 5,
      ...OF_MAIL,
      total_blocks: 5,
      reparsed_blocks: 1,
      reparsed_root_blocks: 1,
      started_at: 5,
      ...packageOf(3),
    },
  ],
  event_export: [
    {
      event_id: 6,
      ...OF_MAIL,
      target_format: "markdown",
      output_path: "/exports",
      total_blocks: 5,
      files_created: 2,
      total_bytes: 90,
      quality_score: 0.5,
      duration_ms: 7,
    },
  ],
  event_rehydration: [
    { event_id: 7, datastores_succeeded: 2, datastores_failed: 0, total_blocks: 5, duration_ms: 8 },
  ],
  event_rewind: [
    {
      event_id: 8,
      ...OF_MAIL,
      ...IMPORTED,
      ...COMPARED,
      target_sequence: 1,
      source_tip_sequence: 3,
      ...packageOf(4),
    },
  ],
  collection: [
    {
      _id: 1,
      guid: "old",
      name: "Old",
      description: "",
      type: "user",
      status: "active",
      ...TIMES,
      metadata: "{}",
    },
  ],
  collection_item_block: [{ collection: 1, block: 1, added_time: 1 }],
  tag: [
    { _id: 1, guid: "family", name: "Family", ...TIMES },
    { _id: 2, guid: "letters", name: "Letters", parent_id: 1, ...TIMES },
  ],
  tag_item_block: [{ tag_id: 2, block_id: 1, added_at: 4 }],
  tag_item_datastore: [{ tag_id: 1, datastore_id: 1, added_at: 5 }],
  block_tag_tombstone: [
    { datastore_id: 1, block_source_uid: "uid-0", tag_id: 1, added_at: 1, source: "user", tombstoned_at: 2 },
  ],
  project: [{ _id: 1, guid: "memoir", name: "Memoir", datastore_id: 2, ...TIMES }],
  project_member: [
    { project_id: 1, member_type: "datastore", member_id: "1", added_at: 6 },
    { project_id: 1, member_type: "search", member_id: "plums", added_at: 7 },
    { project_id: 1, member_type: "block", member_id: "1", added_at: 8 },
  ],
  project_member_deprecated: [{ project_id: 1, member_type: "block", member_id: "1", added_at: 8 }],
  project_scope_rule: [
    { _id: 1, project_id: 1, rule_type: "datastore", action: "include", target_id: "1", created_at: 6 },
  ],
  project_scope_search_blocks: [
    { project_id: 1, datastore_id: 1, block_source_uid: "uid-2", search_rule_id: 1, resolved_at: 9 },
  ],
  augmentation_jobs: [
    {
      job_id: "job",
      augmentation_type: "embedding",
      status: "paused",
      source_type: "import",
      datastore_guid: "mail-guid",
      vault_id: "vault-1",
      actor_type: "user",
      actor_id: "ann",
      context_snapshot: "{}",
      job_db_path: "/jobs/job.db",
      pause_reason: "user_pause",
      created_at: 1,
      updated_at: 2,
    },
  ],
  import_quality: [
    {
      id: 1,
      correlation_id: "import-1",
      vault_id: "vault-1",
      datastore_guid: "mail-guid",
      event_sequence: 1,
      datasource_name: "mail",
      analysis_type: "full",
      overall_grade: "A",
    },
  ],
  canonical_entity: ["agatha", "ann"].map((id) => ({
    id,
    entity_kind: "Person",
    canonical_label: id,
    canonical_key: id,
    status: "active",
    first_seen_at: 1,
    last_seen_at: 2,
  })),
  entity_alias: [
    { id: "granny", entity_id: "agatha", alias_text: "Granny", alias_kind: "handle", confidence: 0.9 },
  ],
  relation_assertion: [
    {
      id: "wrote-to",
      subject_entity_id: "agatha",
      relation_kind: "WROTE_TO",
      object_entity_id: "ann",
      extractor_id: "metadata-projector",
      extractor_version: "1.0.0",
      source_block_id: 1,
      evidence_code: "direct-assertion",
      confidence: 1,
      status: "active",
      first_observed_at: 1,
      last_observed_at: 2,
    },
  ],
  assertion_evidence: [{ assertion_id: "wrote-to", block_id: 1, evidence_kind: "metadata-field", weight: 1 }],
  merge_event: [
    {
      id: "merge",
      winner_entity_id: "agatha",
      loser_entity_ids: "[]",
      rule_id: "same-key",
      rule_inputs_hash: "00",
      actor_type: "user",
      confidence: 1,
      merged_at: 1,
    },
  ],
  canonicalization_suggestion: [
    {
      id: "same-person",
      rule_id: "same-key",
      rule_inputs_hash: "00",
      candidate_entity_ids: '["agatha","ann"]',
      reason: "distinct-datastore-id",
      suggested_at: 1,
    },
  ],
  tempdb_registration: [
    { import_id: "import-1", tempdb_path: "/tmp/1.db", registered_at: 1, ttl_expires_at: 2 },
  ],
  tempdb_consumer_status: [
    { import_id: "import-1", consumer: "graph", state: "registered", registered_at: 1, updated_at: 1 },
  ],
  link_preview_resource: [
    {
      sha256: "ff",
      extension: "png",
      byte_size: 3,
      source_url: "https://plums.example/i.png",
      storage_path: "ff.png",
      created_at: 1,
      last_used_at: 1,
    },
  ],
  link_preview: [
    {
      id: "plums",
      source_url: "https://plums.example",
      normalized_url: "https://plums.example/",
      final_url: "https://plums.example/",
      image_resource_sha256: "ff",
      status: "ready",
      fetched_at: "2024-01-01T00:00:00Z",
      parser_version: "1",
      extraction_method: "html",
      created_at: 1,
      updated_at: 1,
    },
  ],
  vault_collection: [{ _id: 1, guid: "plums", name: "Plums", created_by_actor: "ann", ...TIMES }],
  vault_collection_item: [
    { _id: 1, collection_id: 1, block_source_uid: "uid-2", position: 1, added_at: 1, added_by_actor: "ann" },
  ],
  vault_collection_project: [{ project_id: 1, collection_id: 1, linked_at: 1 }],
  inbox_candidate: [
    {
      _id: 1,
      content_sha256: "aa",
      artifact_path: "/inbox/scan.pdf",
      size_bytes: 10,
      mtime_ms: 1,
      status: "unsupported",
      first_seen_ms: 1,
      last_seen_ms: 2,
      dismissed: 1,
    },
  ],
  discovery_scan: [{ _id: 1, root_paths: '["/home/ann"]', started_ms: 1 }],
  discovery_provenance: [
    {
      _id: 1,
      source_path: "/home/ann/mail",
      content_sha256: "bb",
      datasource: "mail",
      size_bytes: 10,
      mtime_ms: 1,
      detection_confidence: "high",
      first_seen_ms: 1,
      last_seen_ms: 2,
      ignored_at_ms: 3,
    },
  ],
  discovery_finding: [
    {
      _id: 1,
      scan_id: 1,
      source_path: "/home/ann/mail",
      datasource: "mail",
      state: "new",
      size_bytes: 10,
      mtime_ms: 1,
      match_method: "none",
      confidence: "high",
    },
  ],
};
