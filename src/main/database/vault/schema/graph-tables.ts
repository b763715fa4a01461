/*
 * Describes the tables of the entity graph as plain data, from which `graph-schema.ts` builds the
 * SQL. Aliases and relations refer to entities, and evidence refers to relations, with deletes
 * that cascade: removing an entity takes its aliases, its relations and their evidence along.
 * Merges and suggestions name entities as mere text, so they stay. The unique indexes on entities
 * and suggestions are defined beside the statements, not here.
 */
import type { ColumnDefinition, TableDefinition } from "../../tables/table-definition.ts";
import {
  INTEGER,
  ownedBy,
  REQUIRED_INTEGER,
  REQUIRED_REAL,
  REQUIRED_TEXT,
  TEXT,
  TEXT_KEY,
} from "./columns.ts";

/**
 * Serves aliases and both ends of a relation. The call may stand above the function because
 * declarations are hoisted; an arrow function in a `const` below would throw when the module
 * loads.
 */
const ENTITY = ownedByText("canonical_entity");

export const tempdbRegistration: TableDefinition = {
  name: "tempdb_registration",
  columns: {
    import_id: TEXT_KEY,
    tempdb_path: REQUIRED_TEXT,
    registered_at: REQUIRED_INTEGER,
    ttl_expires_at: REQUIRED_INTEGER,
  },
};

/**
 * Holds one state for each pair of import and consumer. `import_id` has no reference, so deleting
 * a registration leaves these rows. The key starts with the import, so a search by state alone
 * needs its own index.
 */
export const tempdbConsumerStatus: TableDefinition = {
  name: "tempdb_consumer_status",
  columns: {
    import_id: REQUIRED_TEXT,
    consumer: REQUIRED_TEXT,
    state: REQUIRED_TEXT,
    registered_at: REQUIRED_INTEGER,
    updated_at: REQUIRED_INTEGER,
  },
  primaryKey: ["import_id", "consumer"],
  indexes: { idx_tempdb_consumer_status_state: ["state"] },
};

/**
 * The value is a BLOB because the salt is 32 raw bytes. INSERT OR IGNORE keeps an existing salt
 * only because `key` is unique.
 */
export const vaultSettings: TableDefinition = {
  name: "vault_settings",
  columns: { key: TEXT_KEY, value: { type: "BLOB" } },
};

/** Writers make entities active; readers leave out those that are "deprecated". */
export const canonicalEntity: TableDefinition = {
  name: "canonical_entity",
  columns: {
    id: TEXT_KEY,
    entity_kind: REQUIRED_TEXT,
    canonical_label: REQUIRED_TEXT,
    /** What an identity rule knows the entity by. Null for those of whom only a label is known. */
    canonical_key: TEXT,
    label_hash: TEXT,
    status: REQUIRED_TEXT,
    first_seen_at: REQUIRED_INTEGER,
    last_seen_at: REQUIRED_INTEGER,
  },
};

/** A name or number under which an entity was seen. */
export const entityAlias: TableDefinition = {
  name: "entity_alias",
  columns: {
    id: TEXT_KEY,
    entity_id: ENTITY,
    alias_text: REQUIRED_TEXT,
    alias_kind: REQUIRED_TEXT,
    /** The name of the data source. */
    source_system: TEXT,
    confidence: REQUIRED_REAL,
  },
  indexes: {
    idx_entity_alias_kind_text: ["alias_kind", "alias_text"],
    idx_entity_alias_entity_text_kind_source: ["entity_id", "alias_text", "alias_kind", "source_system"],
  },
};

/** A relation between two entities, as one block states it. */
export const relationAssertion: TableDefinition = {
  name: "relation_assertion",
  columns: {
    id: TEXT_KEY,
    subject_entity_id: ENTITY,
    relation_kind: REQUIRED_TEXT,
    object_entity_id: ENTITY,
    subject_source_key: TEXT,
    object_source_key: TEXT,
    extractor_id: REQUIRED_TEXT,
    extractor_version: REQUIRED_TEXT,
    source_block_id: REQUIRED_INTEGER,
    evidence_code: REQUIRED_TEXT,
    confidence: REQUIRED_REAL,
    status: REQUIRED_TEXT,
    first_observed_at: REQUIRED_INTEGER,
    last_observed_at: REQUIRED_INTEGER,
  },
  unique: [["subject_entity_id", "relation_kind", "object_entity_id", "extractor_id", "source_block_id"]],
  indexes: {
    idx_relation_assertion_subject: ["subject_entity_id"],
    idx_relation_assertion_object: ["object_entity_id"],
    idx_relation_assertion_source_block: ["source_block_id"],
    idx_relation_assertion_status: ["status"],
  },
};

/** The evidence goes with its block. What is then left without any is retracted later, not deleted. */
export const assertionEvidence: TableDefinition = {
  name: "assertion_evidence",
  columns: {
    assertion_id: ownedByText("relation_assertion"),
    block_id: ownedBy("block"),
    evidence_kind: REQUIRED_TEXT,
    weight: REQUIRED_REAL,
  },
  primaryKey: ["assertion_id", "block_id", "evidence_kind"],
  indexes: { idx_assertion_evidence_block: ["block_id"] },
};

/**
 * `loser_entity_ids` is a single text for the losers, so no foreign key can check them, and the
 * index finds a merge only by its winner.
 */
export const mergeEvent: TableDefinition = {
  name: "merge_event",
  columns: {
    id: TEXT_KEY,
    winner_entity_id: REQUIRED_TEXT,
    loser_entity_ids: REQUIRED_TEXT,
    rule_id: REQUIRED_TEXT,
    rule_inputs_hash: REQUIRED_TEXT,
    actor_type: REQUIRED_TEXT,
    confidence: REQUIRED_REAL,
    merged_at: REQUIRED_INTEGER,
  },
  indexes: { idx_merge_event_winner: ["winner_entity_id"] },
};

/**
 * `GRAPH_UNIQUE_INDEXES` makes the hash unique, so the same hash cannot be stored twice, even once
 * the first suggestion is resolved.
 */
export const canonicalizationSuggestion: TableDefinition = {
  name: "canonicalization_suggestion",
  columns: {
    id: TEXT_KEY,
    rule_id: REQUIRED_TEXT,
    rule_inputs_hash: REQUIRED_TEXT,
    candidate_entity_ids: REQUIRED_TEXT,
    reason: REQUIRED_TEXT,
    suggested_at: REQUIRED_INTEGER,
    resolved_at: INTEGER,
    resolution: TEXT,
  },
};

function ownedByText(table: string): ColumnDefinition {
  // The spread makes a new object. Setting the reference on `REQUIRED_TEXT` itself would give it
  // to every column that shares it.
  return { ...REQUIRED_TEXT, references: { table, column: "id", onDelete: "CASCADE" } };
}
