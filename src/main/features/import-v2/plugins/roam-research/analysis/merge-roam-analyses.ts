/*
 * Folds the analyses of several graphs into one, pair by pair from the left. `addCounts` supplies
 * the sums, and `mergeTwo` then replaces what a sum would falsify: statistics, averages, maxima,
 * time spans and user names. Statistics are worked out again from the raw lists that the analyses
 * carry, which is why those lists have to stay complete.
 */
import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import { TimeSpan } from "../../../shared/time-span.ts";
import { addCounts } from "../../ai-conversations/tally.ts";
import { averageReferences } from "./reference-counts.ts";
import { describeSpans } from "./roam-analysis.ts";
import { summarizeDepths } from "./roam-outline.ts";
import type { RoamSourceAnalysis } from "./roam-source-analysis.ts";
import { roundToHundredths } from "./round-to-hundredths.ts";

export function mergeRoamAnalyses(analyses: readonly RoamSourceAnalysis[]): RoamSourceAnalysis {
  if (analyses.length === 0) throw new Error("mergeRoamAnalyses: at least one analysis is required");
  // Without a start value, a single analysis comes back as the same object, not a copy.
  return analyses.reduce(mergeTwo);
}

/** Most numbers are added up. What stands beside them can't be. */
function mergeTwo(left: RoamSourceAnalysis, right: RoamSourceAnalysis): RoamSourceAnalysis {
  // The base of the result: whatever is spread from it below has to come before the fields that
  // override it.
  const sums = addCounts(left, right);
  // Averages of lists with different lengths can't be combined, so the lists are joined and
  // measured anew: [1, 0] and [0] give 0.33.
  const join = (listOf: (analysis: RoamSourceAnalysis) => readonly number[]) => {
    const values = listOf(left).concat(listOf(right));
    return { values, stats: computeDistributionStats(values) };
  };
  const titles = join((each) => each.pageStructure.perPageTitleLengths);
  const pages = join((each) => each.pageStructure.perPageBlockCounts);
  const parents = join((each) => each.hierarchy.perParentChildCounts);
  const texts = join((each) => each.contentStructure.perBlockContentLengths);
  // Someone who worked in both graphs counts once, so the user counts can't be added.
  const userNames = [...new Set([...left.users.userNames, ...right.users.userNames])];
  const density = left.graphTopology.graphDensityRatio + right.graphTopology.graphDensityRatio;
  return {
    ...sums,
    version: 1,
    export: { ...left.export, fileSizeBytes: sums.export.fileSizeBytes },
    temporal: { ...sums.temporal, ...mergeSpans(left.temporal, right.temporal) },
    pageStructure: {
      ...sums.pageStructure,
      perPageTitleLengths: titles.values,
      titleLengthStats: titles.stats,
      perPageBlockCounts: pages.values,
      blocksPerPageStats: pages.stats,
    },
    graphTopology: {
      ...sums.graphTopology,
      avgRefsPerRefBlock: averageReferences(sums.graphTopology),
      maxRefsPerBlock: Math.max(left.graphTopology.maxRefsPerBlock, right.graphTopology.maxRefsPerBlock),
      graphDensityRatio: roundToHundredths(density / 2),
    },
    hierarchy: {
      ...summarizeDepths(sums.hierarchy.depthDistribution),
      perParentChildCounts: parents.values,
      childrenPerParentStats: parents.stats,
      maxChildrenPerParent: parents.stats.max,
      maxBlockOrder: Math.max(left.hierarchy.maxBlockOrder, right.hierarchy.maxBlockOrder),
    },
    contentStructure: {
      ...sums.contentStructure,
      perBlockContentLengths: texts.values,
      contentLengthStats: texts.stats,
    },
    users: { userCount: userNames.length, userNames },
  };
}

function mergeSpans(left: RoamSourceAnalysis["temporal"], right: RoamSourceAnalysis["temporal"]) {
  // The four ends are enough to find the joint span. A null stands for a graph without such times
  // and is passed on as undefined.
  const spanOf = (...times: readonly (string | null)[]) =>
    times.reduce((span, time) => span.add(time ?? undefined), new TimeSpan());
  return describeSpans(
    spanOf(left.earliestCreated, left.latestCreated, right.earliestCreated, right.latestCreated),
    spanOf(left.earliestEdited, left.latestEdited, right.earliestEdited, right.latestEdited),
  );
}
