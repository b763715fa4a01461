/*
 * Carries out a task that names blocks of one datastore by writing what they state into the entity
 * graph. Added and modified blocks are loaded, projected to labels and assertions, resolved to
 * entity ids and stored with evidence that points back at the block, in one transaction for the
 * task. For modified blocks, what they said before and no longer say is then retracted. A deletion
 * ignores the uids of its task and looks for assertions without evidence, so the blocks must be
 * gone from the vault before it runs.
 */
import { randomUUID } from "node:crypto";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { IdentityResolver } from "../identity/identity-resolver.ts";
import type { AliasRecord } from "../identity/resolver-records.ts";
import {
  type AssertionKey,
  listActiveAssertionsForBlock,
  queryAssertionsWithEmptyEvidence,
  retractAssertion,
  retractAssertionIfOrphaned,
  upsertAssertion,
} from "../writers/assertions.ts";
import { METADATA_EXTRACTOR } from "./extractor.ts";
import { followRenamedEntity } from "./follow-renamed-entity.ts";
import {
  GraphProjectionKind,
  type GraphProjectionOutcome,
  type GraphProjectionPayload,
  type GraphProjectionResult,
} from "./graph-projection-payload.ts";
import { type LoadedBlock, loadBlocks } from "./load-blocks.ts";
import type { MetadataProjector } from "./metadata-projector.ts";
import { COMPONENT_EVIDENCE, type ProjectedAssertion, type ProjectionOutput } from "./projection-records.ts";

interface UpsertResult {
  /** How many assertions the block makes, new ones and known ones. */
  readonly written: number;
  /**
   * Built from resolved entity ids, so that they can be compared with stored assertions. Repeats
   * stay in: two fields that lead to the same relation count twice.
   */
  readonly assertionKeys: readonly string[];
}

/**
 * With no keys, #handleModified retracts everything that the block stated before, as when its
 * entity has become null.
 */
const NOTHING_PROJECTED: UpsertResult = { written: 0, assertionKeys: [] };
/** So many assertions are retracted before others may write again. */
const RETRACTIONS_AT_ONCE = 500;

/** Brings the entity graph of a vault in line with some of its blocks. */
export class GraphProjectionExecutor {
  readonly #db: QueryConnection;
  readonly #projector: MetadataProjector;
  readonly #resolver: IdentityResolver;
  readonly #logger: NamedLogger | undefined;

  constructor(
    db: QueryConnection,
    projector: MetadataProjector,
    resolver: IdentityResolver,
    logger?: NamedLogger,
  ) {
    this.#db = db;
    this.#projector = projector;
    this.#resolver = resolver;
    this.#logger = logger;
  }

  execute(payload: GraphProjectionPayload): GraphProjectionResult {
    const startedAt = performance.now();
    const outcome = this.#handle(payload);
    return { ...outcome, durationMs: Math.round(performance.now() - startedAt) };
  }

  /** Writes what one block tells. A block that relates nothing adds no entity either. */
  projectAndUpsert(
    block: LoadedBlock,
    datastoreGuid: string,
    datasourceName: string,
    ownTransaction = true,
  ): UpsertResult {
    const { id, sourceUid, metadata, entity } = block;
    if (!entity) return NOTHING_PROJECTED;
    const projection = this.#projector.project({
      block: { id, sourceUid, datastoreGuid, datasourceName, metadata },
      entity,
      ...METADATA_EXTRACTOR,
      observedAt: Date.now(),
    });
    if (projection.assertions.length === 0) return NOTHING_PROJECTED;
    const write = () => this.#write(projection);
    // #handleAdded and #handleModified are inside a transaction already and pass false. On its
    // own, a block gets one here, so that its entities and assertions are written together or not
    // at all.
    return ownTransaction ? this.#db.transaction(write) : write();
  }

  #handle(payload: GraphProjectionPayload): GraphProjectionOutcome {
    switch (payload.kind) {
      case GraphProjectionKind.ADDED:
        return this.#handleAdded(payload);
      case GraphProjectionKind.MODIFIED:
        return this.#handleModified(payload);
      case GraphProjectionKind.DELETED:
        return this.#handleDeleted();
    }
  }

  #handleAdded({
    sourceUids,
    datastoreGuid,
    datasourceName,
  }: GraphProjectionPayload): GraphProjectionOutcome {
    const kind = GraphProjectionKind.ADDED;
    if (sourceUids.length === 0) return { kind, added: 0 };
    return this.#db.transaction(() => {
      let assertionsWritten = 0;
      for (const block of loadBlocks(this.#db, datastoreGuid, sourceUids)) {
        assertionsWritten += this.projectAndUpsert(block, datastoreGuid, datasourceName, false).written;
      }
      // Counts the uids asked for, including those for which no block was found.
      return { kind, processedBlocks: sourceUids.length, assertionsWritten };
    });
  }

  #handleModified({
    sourceUids,
    formerNames,
    datastoreGuid,
    datasourceName,
  }: GraphProjectionPayload): GraphProjectionOutcome {
    const kind = GraphProjectionKind.MODIFIED;
    if (sourceUids.length === 0) return { kind, modified: 0 };
    return this.#db.transaction(() => {
      const counts = { upserted: 0, retracted: 0, vanished: 0 };
      for (const block of loadBlocks(this.#db, datastoreGuid, sourceUids)) {
        // Catches a row that was read but is gone by now. A uid that has no row never comes this
        // far and shows up only in processedBlocks.
        if (!this.#blockExists(block.id)) {
          counts.vanished += 1;
          this.#logger?.warn("graph.modified: block_vanished", { sourceUid: block.sourceUid });
          continue;
        }
        const formerName = formerNames[block.sourceUid];
        if (formerName !== undefined) {
          // Must come before the projection, so that the resolver meets the entity under the key
          // of its new name.
          followRenamedEntity(this.#db, { block, formerName, datastoreGuid, datasourceName });
        }
        // Must be read before the block is written again, or the list would hold its new
        // assertions as well.
        const earlier = listActiveAssertionsForBlock(this.#db, block.id, METADATA_EXTRACTOR.extractorId);
        const { written, assertionKeys } = this.projectAndUpsert(block, datastoreGuid, datasourceName, false);
        counts.upserted += written;
        for (const assertion of earlier) {
          // What is stated again stays. If the block named ann and bob before and names only bob
          // now, the key for bob is found and the assertion about ann is retracted.
          if (assertionKeys.includes(naturalKeyOf(assertion))) continue;
          retractAssertion(this.#db, assertion.id, Date.now());
          counts.retracted += 1;
        }
      }
      return { kind, processedBlocks: sourceUids.length, ...counts };
    });
  }

  /** The evidence of a deleted block is gone with it: what has none left no longer holds, whatever stated it. */
  #handleDeleted(): GraphProjectionOutcome {
    const unfounded = queryAssertionsWithEmptyEvidence(this.#db);
    const retractedAt = Date.now();
    for (let start = 0; start < unfounded.length; start += RETRACTIONS_AT_ONCE) {
      // Each batch is a transaction of its own: 1200 assertions make three, of 500, 500 and 200.
      this.#db.transaction(() => {
        for (const assertionId of unfounded.slice(start, start + RETRACTIONS_AT_ONCE)) {
          // The list was read before the first batch and others may write between batches, hence
          // the retraction that depends on the assertion still being orphaned.
          retractAssertionIfOrphaned(this.#db, assertionId, retractedAt);
        }
      });
    }
    return { kind: GraphProjectionKind.DELETED, retractedCount: unfounded.length };
  }

  #write({ resolverInputs, assertions }: ProjectionOutput): UpsertResult {
    // Assertions name their entities by label, and this map turns the labels into ids. It serves
    // one block only, since the same label may mean something else in the next.
    const entityIds = new Map<string, string>();
    for (const input of resolverInputs) {
      // The first input with a label settles its id, and the block's own entity comes first. A
      // work titled "Ann" whose author is also labelled "Ann" thus ends with one id on both sides,
      // and the check below drops the relation.
      if (entityIds.has(input.label)) continue;
      const { canonicalEntityId, aliases } = this.#resolver.resolve(input);
      entityIds.set(input.label, canonicalEntityId);
      for (const alias of aliases) this.#insertAliasIfMissing(alias);
    }
    const assertionKeys: string[] = [];
    for (const assertion of assertions) {
      const subjectEntityId = entityIds.get(assertion.subjectEntityId);
      const objectEntityId = entityIds.get(assertion.objectEntityId);
      // A book with the name of its author is not related to itself.
      if (!subjectEntityId || !objectEntityId || subjectEntityId === objectEntityId) continue;
      // The ids must follow the spread, which carries the labels under the same names.
      const resolved = { ...assertion, subjectEntityId, objectEntityId };
      assertionKeys.push(naturalKeyOf(resolved));
      this.#upsertWithEvidence(resolved);
    }
    return { written: assertionKeys.length, assertionKeys };
  }

  #upsertWithEvidence(assertion: ProjectedAssertion): void {
    // The id to go on with is the one returned, not the fresh one passed in: an assertion that is
    // known already keeps its own.
    const { id } = upsertAssertion(this.#db, { ...assertion, id: randomUUID(), status: "active" });
    // Evidence is stored as one of two kinds, so the code of a property's assertion is not written
    // here as it stands.
    const isComponent = assertion.evidenceCode === COMPONENT_EVIDENCE;
    this.#db.run(
      `INSERT OR IGNORE INTO assertion_evidence (assertion_id, block_id, evidence_kind, weight)
        VALUES (?, ?, ?, 1.0)`,
      id,
      assertion.sourceBlockId,
      isComponent ? COMPONENT_EVIDENCE : "metadata-field",
    );
  }

  /**
   * In SQL, NULL = NULL is not true. Without coalesce on both sides, an alias that has no source
   * system would never match its stored row and would be added again at each projection.
   */
  #insertAliasIfMissing({ entityId, aliasText, aliasKind, sourceSystem, confidence }: AliasRecord): void {
    this.#db.run(
      `INSERT INTO entity_alias (id, entity_id, alias_text, alias_kind, source_system, confidence)
        SELECT @id, @entityId, @aliasText, @aliasKind, @sourceSystem, @confidence
        WHERE NOT EXISTS (SELECT 1 FROM entity_alias
          WHERE entity_id = @entityId AND alias_text = @aliasText AND alias_kind = @aliasKind
            AND coalesce(source_system, '') = coalesce(@sourceSystem, ''))`,
      { id: randomUUID(), entityId, aliasText, aliasKind, sourceSystem: sourceSystem ?? null, confidence },
    );
  }

  #blockExists(blockId: number): boolean {
    return this.#db.get("SELECT 1 FROM block WHERE _id = ?", blockId) !== undefined;
  }
}

/** Tells the assertions of one block apart. */
function naturalKeyOf({
  subjectEntityId,
  relationKind,
  objectEntityId,
}: Pick<AssertionKey, "subjectEntityId" | "relationKind" | "objectEntityId">): string {
  // The control character keeps the parts apart: without a separator, "a" with "bc" and "ab" with
  // "c" would give the same key.
  return [subjectEntityId, relationKind, objectEntityId].join("\u001f");
}
