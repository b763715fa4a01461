import type { QueryConnection } from "../../connection/query-connection.ts";
import type { TableDefinition } from "../../tables/table-definition.ts";
import { buildCreateIndexSql, buildCreateTableSql } from "../../tables/table-sql.ts";
import {
  assertionEvidence,
  canonicalEntity,
  canonicalizationSuggestion,
  entityAlias,
  mergeEvent,
  relationAssertion,
  tempdbConsumerStatus,
  tempdbRegistration,
  vaultSettings,
} from "./graph-tables.ts";

const GRAPH_TABLES: readonly TableDefinition[] = [
  tempdbRegistration,
  tempdbConsumerStatus,
  vaultSettings,
  canonicalEntity,
  entityAlias,
  relationAssertion,
  assertionEvidence,
  mergeEvent,
  canonicalizationSuggestion,
];

/** Writers of entities and suggestions name these columns and conditions when they meet a known one. */
export const GRAPH_UNIQUE_INDEXES = {
  idx_canonical_entity_kind_key: `CREATE UNIQUE INDEX IF NOT EXISTS idx_canonical_entity_kind_key
    ON canonical_entity(entity_kind, canonical_key) WHERE canonical_key IS NOT NULL`,
  idx_canonical_entity_kind_label: `CREATE UNIQUE INDEX IF NOT EXISTS idx_canonical_entity_kind_label
    ON canonical_entity(entity_kind, label_hash) WHERE canonical_key IS NULL AND label_hash IS NOT NULL`,
  idx_canonicalization_suggestion_hash: `CREATE UNIQUE INDEX IF NOT EXISTS idx_canonicalization_suggestion_hash
    ON canonicalization_suggestion(rule_inputs_hash)`,
} as const;

export const GRAPH_SCHEMA_STATEMENTS: readonly string[] = [
  ...GRAPH_TABLES.flatMap((table) => [buildCreateTableSql(table), ...buildCreateIndexSql(table)]),
  ...Object.values(GRAPH_UNIQUE_INDEXES),
];

/** The salt is made once for each vault, inside its database, and never replaced: stored hashes depend on it. */
export const GRAPH_SALT_STATEMENT =
  "INSERT OR IGNORE INTO vault_settings (key, value) VALUES ('vault_salt', randomblob(32))";

/** Adds what the vault lacks of the entity graph's tables. Safe to call before every use. */
export function createGraphSchema(connection: QueryConnection): void {
  for (const statement of GRAPH_SCHEMA_STATEMENTS) connection.run(statement);
  connection.run(GRAPH_SALT_STATEMENT);
}
