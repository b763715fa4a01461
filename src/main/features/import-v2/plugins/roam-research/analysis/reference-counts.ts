/*
 * Tallies the links, tags and block references of one text after another, then derives an average
 * and a density. Both rest on `refsPerBlockDistribution`, which leaves out texts without
 * references, so the sum of its counts is the number of texts that refer to something.
 */
import { countUp, type Tally } from "../../ai-conversations/tally.ts";
import type { RoamText } from "../entities/roam-text.ts";
import type { RoamSourceAnalysis } from "./roam-source-analysis.ts";
import { roundToHundredths } from "./round-to-hundredths.ts";

type Topology = RoamSourceAnalysis["graphTopology"];

/** Counts how the texts of a graph refer to pages and blocks. */
export class ReferenceCounts {
  #textCount = 0;
  readonly #counts = {
    blockRefCount: 0,
    pageRefCount: 0,
    hashtagCount: 0,
    blockRefsAttributeCount: 0,
    blocksWithBlockRefs: 0,
    blocksWithPageRefs: 0,
    blocksWithHashtags: 0,
    refsPerBlockDistribution: {} as Tally,
    maxRefsPerBlock: 0,
  };

  /** `refs` are the references that the database keeps beside the text. */
  add({ blockRefs, pageLinks, tags }: RoamText, refs = ""): void {
    const counts = this.#counts;
    // Raised before the early return below, since texts without references belong in the density's
    // divisor.
    this.#textCount += 1;
    counts.blockRefCount += blockRefs.length;
    counts.pageRefCount += pageLinks.length;
    counts.hashtagCount += tags.length;
    // "q b" counts as 2. The check is needed because splitting an empty text still gives one part.
    counts.blockRefsAttributeCount += refs ? refs.split(" ").length : 0;
    // Adds 1 at most: these three count texts, not references.
    counts.blocksWithBlockRefs += Math.min(blockRefs.length, 1);
    counts.blocksWithPageRefs += Math.min(pageLinks.length, 1);
    counts.blocksWithHashtags += Math.min(tags.length, 1);
    const total = blockRefs.length + pageLinks.length + tags.length;
    if (total === 0) return;
    countUp(counts.refsPerBlockDistribution, String(total));
    counts.maxRefsPerBlock = Math.max(counts.maxRefsPerBlock, total);
  }

  /**
   * The tally is handed out uncopied, so a later `add` would still change it.
   */
  summarize(): Topology {
    const referring = sumOf(this.#counts.refsPerBlockDistribution);
    return {
      ...this.#counts,
      avgRefsPerRefBlock: averageReferences(this.#counts),
      graphDensityRatio: this.#textCount === 0 ? 0 : roundToHundredths(referring / this.#textCount),
    };
  }
}

/** Of the texts that refer to anything. */
export function averageReferences(
  counts: Pick<Topology, "blockRefCount" | "pageRefCount" | "hashtagCount" | "refsPerBlockDistribution">,
): number {
  // Texts with 3 references and 1 give {"1": 1, "3": 1}: 4 references over 2 texts, so 2.
  const referring = sumOf(counts.refsPerBlockDistribution);
  const total = counts.blockRefCount + counts.pageRefCount + counts.hashtagCount;
  return referring === 0 ? 0 : roundToHundredths(total / referring);
}

const sumOf = (tally: Tally): number => Object.values(tally).reduce((sum, count) => sum + count, 0);
