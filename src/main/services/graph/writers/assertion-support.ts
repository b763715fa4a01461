import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  type AssertionKey,
  type AssertionWrite,
  retractAssertionIfOrphaned,
  upsertAssertion,
} from "./assertions.ts";

export interface SupportAddition
  extends Omit<AssertionWrite, "firstObservedAt" | "id" | "lastObservedAt" | "status"> {
  /** Taken only when the assertion is new. */
  readonly assertionId: string;
  readonly observedAt: number;
  readonly evidence: { readonly blockId: number; readonly evidenceKind: string; readonly weight?: number };
}

export interface SupportRemoval extends AssertionKey {
  /** Without it, the assertion is found by what it says. */
  readonly assertionId?: string;
  readonly evidence: { readonly blockId: number; readonly evidenceKind: string };
  readonly retractedAt: number;
}

export type SupportMutation =
  | { readonly kind: "add-support"; readonly input: SupportAddition }
  | { readonly kind: "remove-support"; readonly input: SupportRemoval };

export interface AddedSupport {
  readonly assertionId: string;
  readonly assertionCreated: boolean;
  readonly evidenceCreated: boolean;
}

export interface RemovedSupport {
  readonly assertionId: string | null;
  readonly evidenceRemoved: boolean;
  readonly assertionRetracted: boolean;
}

/** Has one more block support an assertion, which holds from then on. */
export function addAssertionSupport(db: QueryConnection, input: SupportAddition): AddedSupport {
  const { assertionId, observedAt, evidence, ...assertion } = input;
  const { id, created } = upsertAssertion(db, {
    ...assertion,
    id: assertionId,
    status: "active",
    firstObservedAt: observedAt,
    lastObservedAt: observedAt,
  });
  const { changes } = db.run(
    "INSERT OR IGNORE INTO assertion_evidence (assertion_id, block_id, evidence_kind, weight) VALUES (?, ?, ?, ?)",
    id,
    evidence.blockId,
    evidence.evidenceKind,
    evidence.weight ?? 1,
  );
  return { assertionId: id, assertionCreated: created, evidenceCreated: changes > 0 };
}

/** An assertion that nothing supports any more is retracted. */
export function removeAssertionSupport(db: QueryConnection, input: SupportRemoval): RemovedSupport {
  const { evidence, retractedAt } = input;
  const assertionId = input.assertionId ?? findAssertion(db, input);
  if (!assertionId) return { assertionId: null, evidenceRemoved: false, assertionRetracted: false };
  const { changes } = db.run(
    "DELETE FROM assertion_evidence WHERE assertion_id = ? AND block_id = ? AND evidence_kind = ?",
    assertionId,
    evidence.blockId,
    evidence.evidenceKind,
  );
  const assertionRetracted = retractAssertionIfOrphaned(db, assertionId, retractedAt);
  return { assertionId, evidenceRemoved: changes > 0, assertionRetracted };
}

/** In the order given. */
export function applySupportMutations(
  db: QueryConnection,
  mutations: readonly SupportMutation[],
): { readonly added: readonly AddedSupport[]; readonly removed: readonly RemovedSupport[] } {
  const added: AddedSupport[] = [];
  const removed: RemovedSupport[] = [];
  for (const { kind, input } of mutations) {
    if (kind === "add-support") added.push(addAssertionSupport(db, input));
    else removed.push(removeAssertionSupport(db, input));
  }
  return { added, removed };
}

function findAssertion(db: QueryConnection, key: AssertionKey): string | undefined {
  return db.get<{ id: string }>(
    `SELECT id FROM relation_assertion WHERE subject_entity_id = ? AND relation_kind = ?
      AND object_entity_id = ? AND extractor_id = ? AND source_block_id = ?`,
    key.subjectEntityId,
    key.relationKind,
    key.objectEntityId,
    key.extractorId,
    key.sourceBlockId,
  )?.id;
}
