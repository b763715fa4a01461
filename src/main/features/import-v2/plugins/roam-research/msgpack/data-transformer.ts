import { type RoamEntities, textOf } from "../entities/roam-entity.ts";
import { AttributeIndex, type AttributeOwner } from "./attribute-index.ts";
import type { DatabaseBlockRowInterface, PendingBlock, PendingBlocks } from "./database-block-row.ts";
import type { ReconstructedGraph } from "./database-reconstructor.ts";
import { openDebugLog } from "./debug-log.ts";
import { createOrphanRootBlock, ORPHAN_ROOT_UID } from "./orphan-page.ts";
import { processAttributeRelationships } from "./process-attribute-relationships.ts";
import { surveyGraph } from "./survey-graph.ts";
import { findAncestorUids, transformEntity } from "./transform-entity.ts";
import { describeUserIdentities } from "./user-identities.ts";

export interface TransformedGraph {
  /** The pages and their blocks, then the page of the orphans with these. */
  readonly blocks: PendingBlocks;
  /** With that of the orphans. */
  readonly pageCount: number;
  /** Blocks that neither a page nor another block has. */
  readonly orphans: PendingBlocks;
  readonly orphanCount: number;
  readonly settings: readonly DatabaseBlockRowInterface[];
  readonly system: readonly DatabaseBlockRowInterface[];
  readonly userProps: readonly DatabaseBlockRowInterface[];
  readonly userIdentities: readonly DatabaseBlockRowInterface[];
  readonly graphName: string | null;
}

const debug = openDebugLog("DEBUG_ROAM_TRANSFORM", "[Roam Transform]:");

const ORPHAN_HOME: Pick<AttributeOwner, "uid" | "idPath"> = { uid: ORPHAN_ROOT_UID, idPath: undefined };

/** Makes blocks of a graph's pages and blocks, and sorts out what else the graph holds. */
export class DataTransformer {
  #entities: RoamEntities = new Map();
  #parents: ReadonlyMap<number, number> = new Map();
  #attributes = new AttributeIndex();

  transformDatabase({ entities, outlines }: ReconstructedGraph): TransformedGraph {
    const survey = surveyGraph(outlines, { entities });
    const { graphName, parents, settings, system, userProps, userIdentities } = survey;
    this.#entities = entities;
    this.#parents = parents;
    const orphans = new Set(survey.withoutParents.filter((id) => !parents.has(id)));
    const regular = survey.blocks.filter((id) => !orphans.has(id));
    this.#attributes = this.#indexAttributes(survey.attributeOwners, orphans);
    const trueOrphans = [...orphans].filter((id) => this.#attributes.of(this.#uidOf(id)).length === 0);
    debug?.(`Transformed ${regular.length} blocks, ${trueOrphans.length} orphans, graph: ${graphName}`);
    const transformAll = (ids: readonly number[]) => ids.map((id) => this.#transform(id));
    return {
      blocks: this.#listBlocks(regular, [...orphans]),
      pageCount: survey.pageCount + Math.min(orphans.size, 1),
      orphans: this.#listOrphans(trueOrphans),
      orphanCount: trueOrphans.length,
      settings: transformAll(settings),
      system: transformAll(system),
      userProps: transformAll(userProps),
      userIdentities: describeUserIdentities(userIdentities.map((id) => entities.get(id)!)),
      graphName,
    };
  }

  #indexAttributes(owners: readonly number[], orphans: ReadonlySet<number>): AttributeIndex {
    const attributes = new AttributeIndex();
    for (const id of owners) {
      const entity = this.#entities.get(id)!;
      const uid = this.#uidOf(id);
      const isOrphan = orphans.has(id);
      const idPath = findAncestorUids(entity, { entities: this.#entities });
      attributes.processEntityAttributes({ uid, idPath, isOrphan }, entity);
    }
    return attributes;
  }

  #listBlocks(regular: readonly number[], orphans: readonly number[]): PendingBlocks {
    const placed = this.#list(regular, (id) => {
      const block = this.#transform(id);
      return processAttributeRelationships(block, this.#attributes.of(block.sourceUid));
    });
    if (orphans.length === 0) return placed;
    const orphanRoot = { findUid: () => ORPHAN_ROOT_UID, build: () => createOrphanRootBlock(orphans.length) };
    const displaced = this.#listOrphans(orphans);
    return {
      length: placed.length + 1 + displaced.length,
      *[Symbol.iterator]() {
        yield* placed;
        yield orphanRoot;
        yield* displaced;
      },
    };
  }

  #listOrphans(ids: readonly number[]): PendingBlocks {
    return this.#list(ids, (id) => {
      const block = this.#transform(id);
      const relationships = this.#attributes.of(block.sourceUid);
      // The attribute of another orphan stays beside it.
      const home = relationships.findLast(({ owner }) => !owner.isOrphan)?.owner ?? ORPHAN_HOME;
      const idPath = [...(home.idPath ?? [home.uid]), block.sourceUid];
      const placed = { ...block, container: home.uid, metadata: { ...block.metadata, idPath } };
      return processAttributeRelationships(placed, relationships);
    });
  }

  #list(ids: readonly number[], build: (id: number) => DatabaseBlockRowInterface): PendingBlocks {
    const toPending = (id: number): PendingBlock => ({
      findUid: () => this.#uidOf(id),
      build: () => build(id),
    });
    return {
      length: ids.length,
      *[Symbol.iterator]() {
        for (const id of ids) yield toPending(id);
      },
    };
  }

  #transform(id: number): DatabaseBlockRowInterface {
    const parent = this.#parents.get(id);
    const containerUid = parent === undefined ? undefined : this.#uidOf(parent);
    return transformEntity(this.#entities.get(id)!, { entities: this.#entities, containerUid });
  }

  #uidOf(id: number): string {
    return textOf(this.#entities.get(id), ":block/uid")!;
  }
}
