import { type RawBuilder, sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildBlockCondition } from "./block-filters.ts";
import { countRows } from "./count-rows.ts";
import { findDatastoresInDeletion, isOutside } from "./datastores-in-deletion.ts";
import { WORDS_FIELD } from "./found-entries.ts";
import { classifyTreeFilters, type TreeFilters } from "./tree-filters.ts";
import type { TreeParents } from "./tree-parents.ts";
import { type FoundBlocks, findWithAncestors } from "./tree-search.ts";
import { allOf, anyOf, isAmong, type MaybeCondition, where } from "./ui-filters.ts";

/** How to read blocks in the order of the tree. */
interface TreeAccess {
  readonly source: RawBuilder<unknown>;
  readonly order: readonly string[];
}

/** The children of one block, or the top level, as far as the filters let them through. */
export interface Siblings extends TreeAccess {
  /** The place of their parent among those asked for. */
  readonly parentRank: number;
  readonly container: number | null;
  readonly condition: MaybeCondition;
  /** Where a search has found them: all of them, in their own order. */
  readonly ids?: readonly number[] | undefined;
}

// Unless an index is named, SQLite reads every block that it counts. Children lie in the datastore of their parent: it
// orders the top level only.
const NAVIGATION: TreeAccess = {
  source: sql`block INDEXED BY idx_block_nav_children`,
  order: ["datastore", "sequence", "_id"],
};
const TOP_LEVEL: TreeAccess = {
  source: sql`block INDEXED BY idx_block_top_level`,
  order: ["datastore", "sequence", "_id"],
};
const CHILDREN: TreeAccess = {
  source: sql`block INDEXED BY idx_block_container_sequence`,
  order: ["sequence", "_id"],
};
const BY_ID: TreeAccess = { source: sql`block NOT INDEXED`, order: ["datastore", "sequence", "_id"] };

/** Finds blocks in the tree that a request's filters leave. */
export class SiblingFinder {
  readonly #db: QueryConnection;
  readonly #filters: TreeFilters;
  readonly #visibility: MaybeCondition;
  readonly #found: FoundBlocks | undefined;

  constructor(db: QueryConnection, filters: readonly UiFilter[]) {
    this.#db = db;
    this.#filters = classifyTreeFilters(filters);
    const { scope, visibility, search } = this.#filters;
    const isListed = buildBlockCondition(db, visibility);
    const isShown = isOutside(findDatastoresInDeletion(db, scope));
    this.#visibility = allOf([isListed, isShown]);
    // Words lead to an event, not to all of its calendar.
    const isByWords = search.some(({ field }) => field === WORDS_FIELD);
    const isInSight = isByWords && isListed ? anyOf([isListed, sql`block.is_entry = 1`]) : isListed;
    this.#found =
      search.length > 0 ? findWithAncestors(db, this.#filters, allOf([isInSight, isShown])) : undefined;
  }

  /** In the order of the parents, the top level first. */
  find({ includeRoots, ids }: TreeParents): Siblings[] {
    const open = this.#openParents(ids);
    const children = ids.map((id, index) => this.#siblingsBelow(id, index + 1));
    return [
      ...(includeRoots ? [this.#siblingsBelow(null, 0)] : []),
      ...children.filter(({ container }) => open.has(container)),
    ];
  }

  /** Those of the blocks that have children in sight. */
  findParents(ids: readonly number[]): Set<number> {
    const { children } = this.#found ?? {};
    if (children) return new Set(ids.filter((id) => children.has(id)));
    const query = sql<{ _id: number }>`SELECT value AS _id FROM json_each(${JSON.stringify(ids)}) AS parent
      WHERE EXISTS (SELECT 1 FROM ${this.#accessBelow(0).source}
        ${where(allOf([sql`container = parent.value`, this.#visibility]))})`;
    return new Set(this.#db.all(query.compile(this.#db.compose)).map(({ _id }) => _id));
  }

  /** How much a search has found in a block, or in all, however deep. */
  countFound(id: number | null): number | undefined {
    return this.#found?.counts.get(id);
  }

  #siblingsBelow(container: number | null, parentRank: number): Siblings {
    const place = { ...this.#accessBelow(container), parentRank, container };
    if (!this.#found) return { ...place, condition: this.#isChildOf(container) };
    const ids = this.#found.children.get(container) ?? [];
    return { ...place, condition: isAmong("block._id", ids), ids };
  }

  #isChildOf(container: number | null): MaybeCondition {
    const isHere =
      container === null ? sql<boolean>`container IS NULL` : sql<boolean>`container = ${container}`;
    const isInScope = container === null ? buildBlockCondition(this.#db, this.#filters.scope) : undefined;
    return allOf([isHere, isInScope, this.#visibility]);
  }

  #accessBelow(container: number | null): TreeAccess {
    if (this.#found) return BY_ID;
    if (this.#filters.isNavigation) return NAVIGATION;
    return container === null ? TOP_LEVEL : CHILDREN;
  }

  /** Those under which the filters let anything be seen: it is quicker to look at a parent than at its children. */
  #openParents(ids: readonly number[]): Set<number | null> {
    const { gate } = this.#filters;
    if (gate.length === 0) return new Set(ids);
    const condition = allOf([isAmong("block._id", ids), buildBlockCondition(this.#db, gate)]);
    const query = sql<{ _id: number }>`SELECT _id FROM ${BY_ID.source} ${where(condition)}`;
    return new Set(this.#db.all(query.compile(this.#db.compose)).map(({ _id }) => _id));
  }
}

export function countSiblings(db: QueryConnection, { source, condition, ids }: Siblings): number {
  return ids?.length ?? countRows(db, source, condition);
}
