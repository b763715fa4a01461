import { randomUUID } from "node:crypto";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { applySupportMutations, type SupportMutation } from "../writers/assertion-support.ts";
import { type ListedAssertion, queryActiveAssertions } from "../writers/assertions.ts";
import { findExistingPrimaryEntityForBlock } from "./find-primary-entity.ts";
import { findManualTagEntity, upsertActiveManualTagEntity } from "./tag-entities.ts";
import type { MemberAdded, MemberRemoved, TagDeleted, TagMerged, TagUnarchived } from "./tag-events.ts";

export interface TagRefreshResult {
  readonly status: "ignored" | "retracted" | "skipped" | "transferred" | "upserted";
  readonly reason?: string;
  readonly assertionsTouched?: number;
}

export interface ManualTagGraphRefresherParts {
  readonly getVaultDb: (vaultId: string) => QueryConnection;
  readonly logger?: Pick<NamedLogger, "warn">;
  readonly now?: () => number;
  readonly generateId?: () => string;
}

const MANUAL_TAG_EXTRACTOR = { extractorId: "manual-tag", extractorVersion: "1.0.0" } as const;
const MANUAL_TAG_EVIDENCE = "manual-tag";
const TAGGED = "TAGGED";

const DATASTORE_MEMBER: TagRefreshResult = { status: "ignored", reason: "datastore-membership" };

/** Mirrors the user's tags in the graph: whatever a tagged block is about is related to the tag. */
export class ManualTagGraphRefresher {
  readonly #parts: ManualTagGraphRefresherParts;
  readonly #now: () => number;
  readonly #generateId: () => string;

  constructor(parts: ManualTagGraphRefresherParts) {
    this.#parts = parts;
    this.#now = parts.now ?? Date.now;
    this.#generateId = parts.generateId ?? randomUUID;
  }

  async refreshMemberAdded(event: MemberAdded): Promise<TagRefreshResult> {
    const { vaultId, tagId, memberType, memberId, timestamp } = event;
    if (memberType !== "block") return DATASTORE_MEMBER;
    return this.#write(vaultId, (db) => this.#upsertBlockTagMembership(db, tagId, memberId, timestamp));
  }

  async refreshMemberRemoved({
    vaultId,
    tagId,
    memberType,
    memberId,
  }: MemberRemoved): Promise<TagRefreshResult> {
    if (memberType !== "block") return DATASTORE_MEMBER;
    return this.#write(vaultId, (db) => this.#retractTagMembership(db, tagId, memberId));
  }

  /** Also for a tag that is put away. */
  async refreshTagDeleted({ vaultId, tagId }: TagDeleted): Promise<TagRefreshResult> {
    return this.#write(vaultId, (db) => this.#retractTagMembership(db, tagId));
  }

  async refreshTagUnarchived({ vaultId, tagId, timestamp }: TagUnarchived): Promise<TagRefreshResult> {
    return this.#write(vaultId, (db) => {
      const sql = "SELECT block_id AS blockId FROM tag_item_block WHERE tag_id = ? ORDER BY block_id";
      const results = db
        .all<{ blockId: number }>(sql, tagId)
        .map(({ blockId }) => this.#upsertBlockTagMembership(db, tagId, blockId, timestamp));
      const assertionsTouched = results.filter(({ status }) => status === "upserted").length;
      return assertionsTouched > 0
        ? { status: "upserted", assertionsTouched }
        : { status: "skipped", reason: "no-active-block-memberships", assertionsTouched };
    });
  }

  async refreshTagMerged({ vaultId, sourceTagId, targetTagId }: TagMerged): Promise<TagRefreshResult> {
    return this.#write(vaultId, (db) => this.#transferTagMembership(db, sourceTagId, targetTagId));
  }

  #upsertBlockTagMembership(
    db: QueryConnection,
    tagId: number,
    blockId: number,
    timestamp: number,
  ): TagRefreshResult {
    const subjectEntityId = findExistingPrimaryEntityForBlock(db, blockId);
    if (!subjectEntityId) {
      const reason = "missing-primary-entity";
      this.#parts.logger?.warn("Manual tag graph refresh skipped missing block entity", {
        reason,
        tagId,
        blockId,
      });
      return { status: "skipped", reason };
    }
    const tagEntityId = this.#upsertTagEntity(db, tagId, timestamp);
    if (!tagEntityId) return { status: "skipped", reason: "missing-active-tag" };
    applySupportMutations(db, [
      this.#buildAddTagMembershipMutation(subjectEntityId, tagEntityId, blockId, timestamp),
    ]);
    return { status: "upserted", assertionsTouched: 1 };
  }

  /** That of one block, or of all. */
  #retractTagMembership(db: QueryConnection, tagId: number, blockId?: number): TagRefreshResult {
    const tagEntityId = findManualTagEntity(db, tagId);
    if (!tagEntityId) return { status: "skipped", reason: "missing-tag-entity" };
    const retractedAt = this.#now();
    const { removed } = applySupportMutations(
      db,
      listMemberships(db, tagEntityId, blockId).map((assertion) =>
        buildRemoveTagMembershipMutation(assertion, retractedAt),
      ),
    );
    const assertionsTouched = removed.filter(({ assertionRetracted }) => assertionRetracted).length;
    return assertionsTouched > 0
      ? { status: "retracted", assertionsTouched }
      : { status: "skipped", reason: "no-active-manual-membership", assertionsTouched };
  }

  #transferTagMembership(db: QueryConnection, sourceTagId: number, targetTagId: number): TagRefreshResult {
    const sourceEntityId = findManualTagEntity(db, sourceTagId);
    if (!sourceEntityId) return { status: "skipped", reason: "missing-source-tag" };
    const memberships = listMemberships(db, sourceEntityId);
    if (memberships.length === 0) return { status: "skipped", reason: "no-active-manual-membership" };
    const now = this.#now();
    const targetEntityId = this.#upsertTagEntity(db, targetTagId, now);
    const { added, removed } = applySupportMutations(
      db,
      memberships.flatMap((assertion) => {
        const { subjectEntityId, sourceBlockId } = assertion;
        const removal = buildRemoveTagMembershipMutation(assertion, now);
        if (!targetEntityId) return [removal];
        return [
          this.#buildAddTagMembershipMutation(subjectEntityId, targetEntityId, sourceBlockId, now),
          removal,
        ];
      }),
    );
    if (targetEntityId) return { status: "transferred", assertionsTouched: added.length };
    const assertionsTouched = removed.filter(({ assertionRetracted }) => assertionRetracted).length;
    const status = assertionsTouched > 0 ? "retracted" : "skipped";
    return { status, reason: "missing-target-tag", assertionsTouched };
  }

  #buildAddTagMembershipMutation(
    subjectEntityId: string,
    objectEntityId: string,
    blockId: number,
    observedAt: number,
  ): SupportMutation {
    return {
      kind: "add-support",
      input: {
        assertionId: this.#generateId(),
        subjectEntityId,
        relationKind: TAGGED,
        objectEntityId,
        subjectSourceKey: null,
        objectSourceKey: null,
        ...MANUAL_TAG_EXTRACTOR,
        sourceBlockId: blockId,
        evidenceCode: MANUAL_TAG_EVIDENCE,
        confidence: 1,
        observedAt,
        evidence: { blockId, evidenceKind: MANUAL_TAG_EVIDENCE, weight: 1 },
      },
    };
  }

  #upsertTagEntity(db: QueryConnection, tagId: number, timestamp: number): string | undefined {
    return upsertActiveManualTagEntity(db, tagId, { id: this.#generateId(), timestamp });
  }

  #write(vaultId: string, refresh: (db: QueryConnection) => TagRefreshResult): Promise<TagRefreshResult> {
    return writeWithoutStalling(() => this.#parts.getVaultDb(vaultId), refresh);
  }
}

function listMemberships(
  db: QueryConnection,
  tagEntityId: string,
  sourceBlockId?: number,
): ListedAssertion[] {
  return queryActiveAssertions(db, {
    relationKind: TAGGED,
    objectEntityId: tagEntityId,
    extractorId: MANUAL_TAG_EXTRACTOR.extractorId,
    ...(sourceBlockId !== undefined && { sourceBlockId }),
  });
}

function buildRemoveTagMembershipMutation(
  { id: assertionId, ...assertion }: ListedAssertion,
  retractedAt: number,
): SupportMutation {
  const evidence = { blockId: assertion.sourceBlockId, evidenceKind: MANUAL_TAG_EVIDENCE };
  return { kind: "remove-support", input: { ...assertion, assertionId, evidence, retractedAt } };
}
