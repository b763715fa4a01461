/*
 * Works out which blocks an export takes and in which order. The picked ids are looked up, then
 * widened along the hierarchy, then joined by the containers they lie in if folders are kept. All
 * of it gathers in one map by id, where the first entry stays, so overlapping steps do no harm.
 * Only when the map is complete are the roots sorted and numbered, and the contents lined up
 * behind their containers.
 */
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { ChosenBlock, ChosenBlocks } from "../working-database/copy-datastore.ts";
import { findSurroundings } from "./find-surroundings.ts";
import type { NormalizedExportSelection, SelectionHierarchy } from "./normalize-export-selection.ts";
import type { BlockPlace, VaultBlocks } from "./vault-blocks.ts";

type Selection = Pick<
  NormalizedExportSelection,
  "order" | "hierarchy" | "onMissing" | "onCrossDatastoreBlock"
> & {
  /**
   * Each id is expected once, since its position here serves as its rank.
   */
  readonly blockIds: readonly number[];
  /** What was picked stays in its folders, as far as it lies in several. */
  readonly keepsFolders: boolean;
};
type Places = Map<number, BlockPlace>;

interface RefusedBlock {
  readonly rule: "error" | "skip";
  readonly code: string;
  readonly problem: string;
  readonly reason: string;
}

/** Finds what a selection comes to: what was picked and what comes along with it, each container before its contents. */
export class SelectedBlocks {
  readonly #blocks: VaultBlocks;
  readonly #datastore: number;
  readonly #context: Pick<ExportStageContext, "pushWarning">;

  constructor(blocks: VaultBlocks, datastore: number, context: Pick<ExportStageContext, "pushWarning">) {
    this.#blocks = blocks;
    this.#datastore = datastore;
    this.#context = context;
  }

  find(selection: Selection): ChosenBlocks {
    const picked = this.#pick(selection);
    const selected: Places = new Map(picked.map((place) => [place._id, place]));
    for (const place of this.#widen(picked, selection.hierarchy)) {
      if (!selected.has(place._id)) selected.set(place._id, place);
    }
    // The surroundings are sought from the roots as they are now. The containers found are added
    // afterwards and become roots themselves, which is why numbering has to wait until then.
    const { surroundings, containers = [] } = selection.keepsFolders
      ? findSurroundings(this.#blocks, this.#datastore, findRoots(selected))
      : {};
    for (const place of containers) if (!selected.has(place._id)) selected.set(place._id, place);
    return { blocks: containersFirst(selected, numberRoots(selected, selection)), surroundings };
  }

  /**
   * Keeps the order of the ids, whatever order the vault answers in. With the rule "error" the
   * first unusable id ends the whole search; with "skip" it costs a warning and is left out.
   */
  #pick({ blockIds, onMissing, onCrossDatastoreBlock }: Selection): BlockPlace[] {
    const found = new Map(this.#blocks.findPlaces(blockIds).map((place) => [place._id, place]));
    return blockIds.flatMap((id) => {
      const place = found.get(id);
      if (!place) {
        const problem = "not found";
        const reason = "was not found";
        this.#refuse(id, { rule: onMissing, code: "SELECTED_BLOCK_MISSING", problem, reason });
        return [];
      }
      if (place.datastore === this.#datastore) return [place];
      const problem = "belongs to another datastore";
      const reason = "belongs to another datastore";
      const code = "SELECTED_BLOCK_CROSS_DATASTORE";
      this.#refuse(id, { rule: onCrossDatastoreBlock, code, problem, reason });
      return [];
    });
  }

  /**
   * Returns only if the rule is "skip", so callers still have to leave the block out themselves.
   */
  #refuse(blockId: number, { rule, code, problem, reason }: RefusedBlock): void {
    if (rule === "error") throw new Error(`Selected block ${problem}: ${blockId}`);
    const message = `Selected block ${blockId} ${reason} and was skipped`;
    this.#context.pushWarning({ stage: "source-selection", code, message, details: { blockId } });
  }

  /**
   * Says what comes along, not what was picked, and may name blocks that are already selected;
   * find passes over those. A mode that isn't handled here adds nothing.
   */
  #widen(picked: readonly BlockPlace[], { mode, maxDepth }: SelectionHierarchy): Iterable<BlockPlace> {
    const contentsOf = (places: readonly BlockPlace[], depth?: number) =>
      this.#expandBreadthFirst(
        places.map(({ _id }) => _id),
        depth,
      );
    if (mode === "children") return contentsOf(picked, 1);
    if (mode === "descendants") return contentsOf(picked, maxDepth);
    if (mode === "entry-descendants") {
      // Picked blocks that aren't entries stay selected, but their contents don't come along by
      // this mode.
      const entries = picked.filter((place) => place.is_entry === 1);
      return contentsOf(entries, maxDepth);
    }
    return mode === "ancestors" ? this.#climb(picked, maxDepth) : [];
  }

  /**
   * Yields the contents level by level and not the seeds, unless one lies in another. With a depth
   * of 1 only direct children come, without one it goes down to the end.
   */
  *#expandBreadthFirst(
    seedIds: readonly number[],
    maxDepth = Number.POSITIVE_INFINITY,
  ): Generator<BlockPlace> {
    const visited = new Set<number>();
    let level = seedIds;
    for (let depth = 0; depth < maxDepth; depth++) {
      // A block is opened once, even if it was picked and also turns up as a child of another.
      // This also ends the walk should containers form a ring.
      const parents = level.filter((id) => !visited.has(id));
      if (parents.length === 0) return;
      for (const id of parents) visited.add(id);
      const children = this.#blocks.findChildren(parents, this.#datastore);
      yield* children;
      level = children.map(({ _id }) => _id);
    }
  }

  /**
   * The same walk upwards. Blocks without a container drop out of the level, and siblings share a
   * single lookup of theirs.
   */
  *#climb(picked: readonly BlockPlace[], maxDepth = Number.POSITIVE_INFINITY): Generator<BlockPlace> {
    const visited = new Set<number>();
    let level = picked;
    for (let depth = 0; depth < maxDepth; depth++) {
      const containers = new Set(level.flatMap(({ container }) => container ?? []));
      const unvisited = [...containers].filter((id) => !visited.has(id));
      if (unvisited.length === 0) return;
      for (const id of unvisited) visited.add(id);
      // A container of another datastore is neither handed out nor climbed from.
      level = this.#blocks.findPlaces(unvisited).filter((place) => place.datastore === this.#datastore);
      yield* level;
    }
  }
}

/** A block is a root when its container stays behind. */
const findRoots = (selected: Places): BlockPlace[] =>
  [...selected.values()].filter(({ container }) => !container || !selected.has(container));

/** The places of the roots in the chosen order. */
function numberRoots(selected: Places, { blockIds, order }: Selection): Map<number, number> {
  const ranks = new Map(blockIds.map((id, rank) => [id, rank]));
  // Roots that nobody picked, such as containers that came along, share the rank after the last:
  // for the ids [42, 7] the ranks are 0 and 1, and any other block gets 2.
  const rankOf = ({ _id }: BlockPlace) => ranks.get(_id) ?? ranks.size;
  // The id settles equal sequences, so the order is the same with every export. The other
  // comparisons fall back on this one, except "block-id", where ties can't occur.
  const byTree = (a: BlockPlace, b: BlockPlace) => a.sequence - b.sequence || a._id - b._id;
  const comparisons = {
    input: (a: BlockPlace, b: BlockPlace) => rankOf(a) - rankOf(b) || byTree(a, b),
    "search-rank": (a: BlockPlace, b: BlockPlace) => rankOf(a) - rankOf(b) || byTree(a, b),
    "created-at": (a: BlockPlace, b: BlockPlace) => (a.ctime ?? 0) - (b.ctime ?? 0) || byTree(a, b),
    "updated-at": (a: BlockPlace, b: BlockPlace) => (a.mtime ?? 0) - (b.mtime ?? 0) || byTree(a, b),
    "block-id": (a: BlockPlace, b: BlockPlace) => a._id - b._id,
    "stable-tree": byTree,
  };
  const compare = comparisons[order.by];
  // Swapping the arguments turns the ties around as well, not only the main criterion.
  const compareInDirection =
    order.direction === "desc" ? (a: BlockPlace, b: BlockPlace) => compare(b, a) : compare;
  // Compared before the direction applies: dates of 300, none and 100 give 300, 100, none when
  // descending, and 100, 300, none when ascending. A date of 0 counts as none.
  const isUndated = (place: BlockPlace) =>
    Number((order.by === "created-at" && !place.ctime) || (order.by === "updated-at" && !place.mtime));
  // What has no date comes last in both directions.
  const roots = findRoots(selected).sort((a, b) => isUndated(a) - isUndated(b) || compareInDirection(a, b));
  // The map keeps the sorted order, and containersFirst starts its list from it.
  return new Map(roots.map(({ _id }, place) => [_id, place]));
}

function containersFirst(selected: Places, roots: ReadonlyMap<number, number>): ChosenBlock[] {
  const contents = new Map<number, BlockPlace[]>();
  for (const place of selected.values()) {
    // Roots are listed separately. Any other block has a selected container, so the container
    // can't be null below.
    if (roots.has(place._id)) continue;
    const siblings = contents.get(place.container!);
    if (siblings) siblings.push(place);
    else contents.set(place.container!, [place]);
  }
  // Roots lose their container, as it isn't exported, and their new number replaces the old
  // sequence. Contents keep both.
  const ordered: ChosenBlock[] = [...roots].map(([_id, sequence]) => ({ _id, container: null, sequence }));
  // The list grows while it is walked.
  for (const { _id } of ordered) {
    for (const { _id: id, container, sequence } of contents.get(_id) ?? []) {
      ordered.push({ _id: id, container, sequence });
    }
  }
  return ordered;
}
