import { listOf, type RoamDatabase, type RoamEntity, textOf } from "../entities/roam-entity.ts";
import { isTransformableRoamEntity } from "../entities/roam-variant.ts";
import { applyAttributes } from "./apply-attributes.ts";
import { AttributeIndex, type AttributeOwner } from "./attribute-index.ts";
import type { DatabaseBlockRowInterface, PendingBlock, PendingBlocks } from "./database-block-row.ts";
import { openDebugLog } from "./debug-log.ts";
import {
  isOrphanedBlock,
  isRegularBlock,
  isSettingsEntity,
  isSystemEntity,
  isUserPropsEntity,
} from "./entity-classes.ts";
import { createOrphanRootBlock, ORPHAN_ROOT_UID } from "./orphan-page.ts";
import { findAncestorUids, transformEntity } from "./transform-entity.ts";
import { collectUserIdentities } from "./user-identities.ts";

export interface TransformedGraph {
  /** The pages and their blocks, then the page of the orphans with these. */
  readonly blocks: PendingBlocks;
  /** Of these blocks, how many stand at the top. */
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
  #entities: RoamDatabase["entities"] = {};
  #parentUids: ReadonlyMap<string, string> = new Map();
  #attributes = new AttributeIndex();

  transformDatabase({ entities }: RoamDatabase): TransformedGraph {
    this.#entities = entities;
    this.#parentUids = mapChildrenToParents(entities);
    this.#attributes = new AttributeIndex();
    const [settings, system, userProps]: DatabaseBlockRowInterface[][] = [[], [], []];
    const regular: string[] = [];
    const orphans: string[] = [];
    for (const id in entities) {
      const entity = entities[id]!;
      if (!textOf(entity, ":block/uid") || !isTransformableRoamEntity(entity)) continue;
      if (isSettingsEntity(entity)) settings!.push(this.#transform(id));
      else if (isSystemEntity(entity)) system!.push(this.#transform(id));
      else if (isUserPropsEntity(entity)) userProps!.push(this.#transform(id));
      else if (isRegularBlock(entity)) (this.#index(id, entity) ? orphans : regular).push(id);
    }
    const graphName = getGraphName(entities);
    const trueOrphans = orphans.filter((id) => this.#attributes.of(this.#uidOf(id)).length === 0);
    debug?.(`Transformed ${regular.length} blocks, ${trueOrphans.length} orphans, graph: ${graphName}`);
    return {
      blocks: this.#listBlocks(regular, orphans),
      pageCount: regular.filter((id) => this.#isRoot(id)).length + (orphans.length > 0 ? 1 : 0),
      orphans: this.#listOrphans(trueOrphans),
      orphanCount: trueOrphans.length,
      ...{ settings: settings!, system: system!, userProps: userProps! },
      userIdentities: collectUserIdentities({ entities }),
      graphName,
    };
  }

  /** Returns whether the block has no place in the outline. */
  #index(id: string, entity: RoamEntity): boolean {
    const uid = this.#uidOf(id);
    const isOrphan = isOrphanedBlock(entity) && !this.#parentUids.has(id);
    if (":entity/attrs" in entity) {
      const idPath = isOrphan ? [ORPHAN_ROOT_UID, uid] : findAncestorUids(entity, this.#database);
      this.#attributes.add({ uid, idPath, isOrphan }, entity);
    }
    return isOrphan;
  }

  #listBlocks(regular: readonly string[], orphans: readonly string[]): PendingBlocks {
    const all = { regular: this.#listRegular(regular), orphans: this.#listOrphans(orphans) };
    const orphanRoot = { sourceUid: ORPHAN_ROOT_UID, build: () => createOrphanRootBlock(orphans.length) };
    return {
      length: regular.length + (orphans.length > 0 ? orphans.length + 1 : 0),
      *[Symbol.iterator]() {
        yield* all.regular;
        if (orphans.length === 0) return;
        yield orphanRoot;
        yield* all.orphans;
      },
    };
  }

  #listRegular(ids: readonly string[]): PendingBlocks {
    return this.#list(ids, (id) =>
      applyAttributes(this.#transform(id), this.#attributes.of(this.#uidOf(id))),
    );
  }

  #listOrphans(ids: readonly string[]): PendingBlocks {
    return this.#list(ids, (id) => {
      const row = this.#transform(id);
      const relationships = this.#attributes.of(row.sourceUid);
      const home = relationships.findLast(({ owner }) => !owner.isOrphan)?.owner ?? ORPHAN_HOME;
      const idPath = [...(home.idPath ?? [home.uid]), row.sourceUid];
      const placed = { ...row, container: home.uid, metadata: { ...row.metadata, idPath } };
      return applyAttributes(placed, relationships);
    });
  }

  #list(ids: readonly string[], build: (id: string) => DatabaseBlockRowInterface): PendingBlocks {
    const toPending = (id: string): PendingBlock => ({ sourceUid: this.#uidOf(id), build: () => build(id) });
    return {
      length: ids.length,
      *[Symbol.iterator]() {
        for (const id of ids) yield toPending(id);
      },
    };
  }

  #transform(id: string): DatabaseBlockRowInterface {
    const containerUid = this.#parentUids.get(id);
    return transformEntity(this.#entities[id]!, { entities: this.#entities, containerUid });
  }

  #isRoot(id: string): boolean {
    return !this.#parentUids.has(id) && !findAncestorUids(this.#entities[id]!, this.#database);
  }

  #uidOf(id: string): string {
    return textOf(this.#entities[id], ":block/uid")!;
  }

  get #database(): RoamDatabase {
    return { entities: this.#entities };
  }
}

/** The uid of each entity's parent, by the entity's number. */
function mapChildrenToParents(entities: RoamDatabase["entities"]): Map<string, string> {
  const parentUids = new Map<string, string>();
  for (const id in entities) {
    const uid = textOf(entities[id], ":block/uid");
    for (const child of uid ? listOf(entities[id]![":block/children"]) : []) {
      parentUids.set(String(child), uid!);
    }
  }
  return parentUids;
}

function getGraphName(entities: RoamDatabase["entities"]): string | null {
  for (const id in entities) {
    const name = textOf(entities[id], ":graph/name");
    if (name) return name;
  }
  return null;
}
