import { projectSources } from "../../vault-query/projections/project-sources.ts";
import type { ProjectionRequest } from "../../vault-query/projections/projection-request.ts";
import type { ProjectionSource } from "../../vault-query/projections/projection-source.ts";

/** Only this near to the budget, the sum of the single sources is not exact enough. */
const NEARNESS = 0.05;

/** Cuts the sources, in their order, into groups that fit the request's budget. One that doesn't stands alone. */
export function groupByBudget(
  sources: readonly ProjectionSource[],
  request: ProjectionRequest,
): ProjectionSource[][] {
  const envelopeTokens = projectSources({ request, sources: [] }).tokenEstimate;
  const groups: ProjectionSource[][] = [];
  let group: ProjectionSource[] = [];
  let groupTokens = 0;
  for (const source of sources) {
    const sourceTokens = projectSources({ request, sources: [source] }).tokenEstimate;
    const sum = groupTokens + sourceTokens - envelopeTokens;
    const isNearLimit = Math.abs(sum / request.tokenBudget - 1) < NEARNESS;
    const together = isNearLimit ? measure([...group, source], request) : sum;
    if (group.length > 0 && together <= request.tokenBudget) {
      group.push(source);
      groupTokens = together;
    } else {
      group = [source];
      groups.push(group);
      groupTokens = sourceTokens;
    }
  }
  return groups;
}

/** A projection leaves out what doesn't fit, and then tells only the size of the rest. */
function measure(sources: readonly ProjectionSource[], request: ProjectionRequest): number {
  const { tokenEstimate, omittedBlockIds } = projectSources({ request, sources });
  return omittedBlockIds.length > 0 ? Number.POSITIVE_INFINITY : tokenEstimate;
}
