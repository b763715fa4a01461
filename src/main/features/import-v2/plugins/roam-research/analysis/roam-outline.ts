import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import { countUp, type Tally } from "../../ai-conversations/tally.ts";
import type { RoamSourceAnalysis } from "./roam-source-analysis.ts";
import { roundToHundredths } from "./round-to-hundredths.ts";

/** Where a row stands in the outline; places are the numbers of pages and blocks. */
export interface RowPlace {
  readonly place: number;
  /** Undefined for pages. */
  readonly parentPlace: number | undefined;
}

const NONE = -1;

/** Knows who stands below whom. It holds only numbers: an object for each block would take longer than all else here. */
export class RoamOutline {
  /** In the order in which rows mention them, also as parents only. */
  readonly #mentioned: Uint32Array;
  #mentionedCount = 0;
  readonly #isMentioned: Uint8Array;
  /** Whether it has a row, and isn't only named as a parent. */
  readonly #isKnown: Uint8Array;
  readonly #parents: Int32Array;
  readonly #childCounts: Uint32Array;
  readonly #withTextCounts: Uint32Array;
  readonly #depths: Int32Array;

  /** All places are below the count. */
  constructor(placeCount: number) {
    this.#mentioned = new Uint32Array(placeCount);
    this.#isMentioned = new Uint8Array(placeCount);
    this.#isKnown = new Uint8Array(placeCount);
    this.#parents = new Int32Array(placeCount).fill(NONE);
    this.#childCounts = new Uint32Array(placeCount);
    this.#withTextCounts = new Uint32Array(placeCount);
    this.#depths = new Int32Array(placeCount).fill(NONE);
  }

  add({ place, parentPlace }: RowPlace, hasText: boolean): void {
    if (parentPlace !== undefined) {
      this.#mention(parentPlace);
      this.#childCounts[parentPlace]! += 1;
      if (hasText) this.#withTextCounts[parentPlace]! += 1;
    }
    this.#mention(place);
    this.#isKnown[place] = 1;
    this.#parents[place] = parentPlace ?? NONE;
  }

  #mention(place: number): void {
    if (this.#isMentioned[place]) return;
    this.#isMentioned[place] = 1;
    this.#mentioned[this.#mentionedCount] = place;
    this.#mentionedCount += 1;
  }

  childrenOf(place: number) {
    return { count: this.#childCounts[place]!, withTextCount: this.#withTextCounts[place]! };
  }

  /** Blocks whose parent is not there. */
  countOrphans(): number {
    let count = 0;
    for (const [place, parent] of this.#parents.entries())
      if (this.#isKnown[place] && parent !== NONE && !this.#isKnown[parent]) count += 1;
    return count;
  }

  summarize(maxBlockOrder: number): RoamSourceAnalysis["hierarchy"] {
    const depthDistribution: Tally = {};
    const perParentChildCounts: number[] = [];
    for (const place of this.#mentioned.subarray(0, this.#mentionedCount)) {
      const isBlock = this.#isKnown[place] && this.#parents[place] !== NONE;
      if (isBlock) countUp(depthDistribution, String(this.#findDepth(place)));
      if (this.#childCounts[place]! > 0) perParentChildCounts.push(this.#childCounts[place]!);
    }
    const childrenPerParentStats = computeDistributionStats(perParentChildCounts);
    return {
      ...summarizeDepths(depthDistribution),
      childrenPerParentStats,
      perParentChildCounts,
      maxChildrenPerParent: childrenPerParentStats.max,
      maxBlockOrder,
    };
  }

  /** A page has 0. Damaged graphs may go round in circles. */
  #findDepth(start: number): number {
    const way: number[] = [];
    let place = start;
    while (place !== NONE && this.#depths[place] === NONE) {
      this.#depths[place] = 0;
      way.push(place);
      place = this.#parents[place]!;
    }
    let depth = place === NONE ? NONE : this.#depths[place]!;
    for (const passed of way.reverse()) {
      depth += 1;
      this.#depths[passed] = depth;
    }
    return this.#depths[start]!;
  }
}

export function summarizeDepths(depthDistribution: Tally) {
  const depths = Object.entries(depthDistribution).map(([depth, count]) => ({ depth: Number(depth), count }));
  const total = depths.reduce((sum, { count }) => sum + count, 0);
  const sum = depths.reduce((sum, { depth, count }) => sum + depth * count, 0);
  return {
    depthDistribution,
    maxDepth: depths.reduce((max, { depth }) => Math.max(max, depth), 0),
    avgDepth: total === 0 ? 0 : roundToHundredths(sum / total),
  };
}
