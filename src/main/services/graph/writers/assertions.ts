import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { Upserted } from "./upsert-canonical-entity.ts";

export interface AssertionWrite {
  /** Taken only when the assertion is new. */
  readonly id: string;
  readonly subjectEntityId: string;
  readonly relationKind: string;
  readonly objectEntityId: string;
  readonly subjectSourceKey: string | null;
  readonly objectSourceKey: string | null;
  readonly extractorId: string;
  readonly extractorVersion: string;
  readonly sourceBlockId: number;
  readonly evidenceCode: string;
  readonly confidence: number;
  readonly status: "active" | "retracted";
  readonly firstObservedAt: number;
  readonly lastObservedAt: number;
}

/** What tells one assertion from another. */
export type AssertionKey = Pick<
  AssertionWrite,
  "subjectEntityId" | "relationKind" | "objectEntityId" | "extractorId" | "sourceBlockId"
>;

export type ListedAssertion = AssertionKey & Pick<AssertionWrite, "id" | "extractorVersion">;

export interface AssertionFilter {
  readonly relationKind?: string;
  readonly objectEntityId?: string;
  readonly extractorId?: string;
  readonly sourceBlockId?: number;
}

const LISTED = `
  SELECT id, subject_entity_id AS subjectEntityId, relation_kind AS relationKind,
    object_entity_id AS objectEntityId, extractor_id AS extractorId, extractor_version AS extractorVersion,
    source_block_id AS sourceBlockId
  FROM relation_assertion`;

const UPSERT = `
  INSERT INTO relation_assertion (
    id, subject_entity_id, relation_kind, object_entity_id, subject_source_key, object_source_key, extractor_id,
    extractor_version, source_block_id, evidence_code, confidence, status, first_observed_at, last_observed_at)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (subject_entity_id, relation_kind, object_entity_id, extractor_id, source_block_id) DO UPDATE SET
    extractor_version = excluded.extractor_version, confidence = excluded.confidence, status = excluded.status,
    last_observed_at = excluded.last_observed_at,
    subject_source_key = coalesce(excluded.subject_source_key, subject_source_key),
    object_source_key = coalesce(excluded.object_source_key, object_source_key)
  RETURNING id`;

/** Adds an assertion, or brings a known one up to date: one that was retracted may hold again. */
export function upsertAssertion(db: QueryConnection, assertion: AssertionWrite): Upserted {
  const { id } = db.get<{ id: string }>(
    UPSERT,
    assertion.id,
    assertion.subjectEntityId,
    assertion.relationKind,
    assertion.objectEntityId,
    assertion.subjectSourceKey,
    assertion.objectSourceKey,
    assertion.extractorId,
    assertion.extractorVersion,
    assertion.sourceBlockId,
    assertion.evidenceCode,
    assertion.confidence,
    assertion.status,
    assertion.firstObservedAt,
    assertion.lastObservedAt,
  )!;
  return { id, created: id === assertion.id };
}

export function listActiveAssertionsForBlock(
  db: QueryConnection,
  blockId: number,
  extractorId: string,
): ListedAssertion[] {
  // Nearly all assertions are active: without the sign, SQLite might read them all.
  const sql = `${LISTED} WHERE source_block_id = ? AND extractor_id = ? AND +status = 'active'`;
  return db.all<ListedAssertion>(sql, blockId, extractorId);
}

export function queryActiveAssertions(db: QueryConnection, filter: AssertionFilter): ListedAssertion[] {
  const conditions = Object.entries({
    relation_kind: filter.relationKind,
    object_entity_id: filter.objectEntityId,
    extractor_id: filter.extractorId,
    source_block_id: filter.sourceBlockId,
  }).filter(([, value]) => value !== undefined);
  const where = ["+status = 'active'", ...conditions.map(([column]) => `${column} = ?`)].join(" AND ");
  return db.all<ListedAssertion>(
    `${LISTED} WHERE ${where} ORDER BY source_block_id, id`,
    ...conditions.map(([, value]) => value),
  );
}

/** Whatever supports it. */
export function retractAssertion(db: QueryConnection, assertionId: string, retractedAt: number): boolean {
  const { changes } = db.run(
    "UPDATE relation_assertion SET status = 'retracted', last_observed_at = ? WHERE id = ? AND status = 'active'",
    retractedAt,
    assertionId,
  );
  return changes > 0;
}

/** Only when no block supports it any more. */
export function retractAssertionIfOrphaned(
  db: QueryConnection,
  assertionId: string,
  retractedAt: number,
): boolean {
  const isSupported = db.get("SELECT 1 FROM assertion_evidence WHERE assertion_id = ? LIMIT 1", assertionId);
  return !isSupported && retractAssertion(db, assertionId, retractedAt);
}

export function queryAssertionsWithEmptyEvidence(db: QueryConnection): string[] {
  const rows = db.all<{ id: string }>(
    `SELECT id FROM relation_assertion WHERE status = 'active'
      AND NOT EXISTS (SELECT 1 FROM assertion_evidence WHERE assertion_id = relation_assertion.id)`,
  );
  return rows.map(({ id }) => id);
}
