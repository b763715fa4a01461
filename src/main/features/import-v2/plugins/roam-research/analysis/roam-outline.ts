import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import { countUp, type Tally } from "../../ai-conversations/tally.ts";
import type { RoamSourceAnalysis } from "./roam-source-analysis.ts";
import { roundToHundredths } from "./round-to-hundredths.ts";

interface Children {
  readonly count: number;
  readonly withTextCount: number;
}

/** Of a page or block. */
interface Place {
  /** Whether it has a row, and isn't only named as a parent. */
  isKnown: boolean;
  parent: Place | undefined;
  count: number;
  withTextCount: number;
  depth: number | undefined;
}

const NO_CHILDREN: Children = { count: 0, withTextCount: 0 };

/** Knows who stands below whom. */
export class RoamOutline {
  readonly #places = new Map<string, Place>();

  add(uid: string, parentUid: string, hasText: boolean): void {
    const parent = parentUid ? this.#placeOf(parentUid) : undefined;
    if (uid) {
      const place = this.#placeOf(uid);
      place.isKnown = true;
      place.parent = parent;
    }
    if (!parent) return;
    parent.count += 1;
    if (hasText) parent.withTextCount += 1;
  }

  #placeOf(uid: string): Place {
    const known = this.#places.get(uid);
    if (known) return known;
    const place = { isKnown: false, parent: undefined, count: 0, withTextCount: 0, depth: undefined };
    this.#places.set(uid, place);
    return place;
  }

  childrenOf(uid: string): Children {
    return this.#places.get(uid) ?? NO_CHILDREN;
  }

  /** Blocks whose parent is not there. */
  countOrphans(): number {
    let count = 0;
    for (const { isKnown, parent } of this.#places.values())
      if (isKnown && parent?.isKnown === false) count += 1;
    return count;
  }

  summarize(maxBlockOrder: number): RoamSourceAnalysis["hierarchy"] {
    const depthDistribution: Tally = {};
    const perParentChildCounts: number[] = [];
    for (const place of this.#places.values()) {
      if (place.isKnown && place.parent) countUp(depthDistribution, String(findDepth(place)));
      if (place.count > 0) perParentChildCounts.push(place.count);
    }
    const childrenPerParentStats = computeDistributionStats(perParentChildCounts);
    return {
      ...summarizeDepths(depthDistribution),
      ...{ childrenPerParentStats, perParentChildCounts },
      ...{ maxChildrenPerParent: childrenPerParentStats.max, maxBlockOrder },
    };
  }
}

/** A page has 0. Damaged graphs may go round in circles. */
function findDepth(start: Place): number {
  const way: Place[] = [];
  let place: Place | undefined = start;
  while (place && place.depth === undefined) {
    place.depth = 0;
    way.push(place);
    place = place.parent;
  }
  let depth = place?.depth ?? -1;
  for (const passed of way.reverse()) {
    depth += 1;
    passed.depth = depth;
  }
  return start.depth!;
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
