import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import { countUp, type Tally } from "../../ai-conversations/tally.ts";
import type { RoamSourceAnalysis } from "./roam-source-analysis.ts";
import { roundToHundredths } from "./round-to-hundredths.ts";

interface Children {
  count: number;
  withTextCount: number;
}

/** Knows who stands below whom. */
export class RoamOutline {
  /** By the uids of all rows; empty for pages. */
  readonly #parents = new Map<string, string>();
  readonly #children = new Map<string, Children>();
  readonly #depths = new Map<string, number>();

  add(uid: string, parent: string, hasText: boolean): void {
    if (uid) this.#parents.set(uid, parent);
    if (!parent) return;
    const children = this.#children.get(parent) ?? { count: 0, withTextCount: 0 };
    this.#children.set(parent, children);
    children.count += 1;
    if (hasText) children.withTextCount += 1;
  }

  childrenOf(uid: string): Readonly<Children> {
    return this.#children.get(uid) ?? { count: 0, withTextCount: 0 };
  }

  /** Blocks whose parent is not there. */
  countOrphans(): number {
    return [...this.#parents.values()].filter((parent) => parent && !this.#parents.has(parent)).length;
  }

  summarize(maxBlockOrder: number): RoamSourceAnalysis["hierarchy"] {
    const depthDistribution: Tally = {};
    for (const [uid, parent] of this.#parents) {
      if (parent) countUp(depthDistribution, String(this.#findDepth(uid)));
    }
    const perParentChildCounts = Array.from(this.#children.values(), ({ count }) => count);
    const childrenPerParentStats = computeDistributionStats(perParentChildCounts);
    return {
      ...summarizeDepths(depthDistribution),
      ...{ childrenPerParentStats, perParentChildCounts },
      ...{ maxChildrenPerParent: childrenPerParentStats.max, maxBlockOrder },
    };
  }

  /** A page has 0. Damaged graphs may go round in circles. */
  #findDepth(uid: string): number {
    const way: string[] = [];
    let place: string | undefined = uid;
    while (place && !this.#depths.has(place)) {
      this.#depths.set(place, 0);
      way.push(place);
      place = this.#parents.get(place);
    }
    let depth = place ? this.#depths.get(place)! : -1;
    for (const passed of way.reverse()) {
      depth += 1;
      this.#depths.set(passed, depth);
    }
    return this.#depths.get(uid)!;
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
