/** A fact about the user or a project that outlives the conversation in which it came up. */
export interface MemoryRecord {
  readonly id: string;
  readonly vaultId: string;
  /** Such as "preference" or "project". */
  readonly category: string;
  readonly content: string;
  readonly structured: unknown;
  /** From 0 to 1. */
  readonly confidence: number;
  /** Where the fact comes from. */
  readonly source: unknown;
  /** ISO-8601 text, as the other times. */
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly expiresAt: string | null;
}

export interface MemoryRecordRow {
  readonly id: string;
  readonly vault_id: string;
  readonly category: string;
  readonly content: string;
  readonly structured: string | null;
  readonly confidence: number;
  readonly source: string;
  readonly created_at: string;
  readonly updated_at: string;
  readonly expires_at: string | null;
}

export function toMemoryRecordRow(record: MemoryRecord): MemoryRecordRow {
  return {
    id: record.id,
    vault_id: record.vaultId,
    category: record.category,
    content: record.content,
    structured: record.structured === null ? null : JSON.stringify(record.structured),
    confidence: record.confidence,
    source: JSON.stringify(record.source),
    created_at: record.createdAt,
    updated_at: record.updatedAt,
    expires_at: record.expiresAt,
  };
}

export function toMemoryRecord(row: MemoryRecordRow): MemoryRecord {
  return {
    id: row.id,
    vaultId: row.vault_id,
    category: row.category,
    content: row.content,
    structured: row.structured === null ? null : JSON.parse(row.structured),
    confidence: row.confidence,
    source: JSON.parse(row.source),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    expiresAt: row.expires_at,
  };
}
