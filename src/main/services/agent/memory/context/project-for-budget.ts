import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { projectSources, type SourceProjection } from "../../../vault-query/projections/project-sources.ts";
import {
  buildProjectionRequest,
  type ProjectionOptions,
} from "../../../vault-query/projections/projection-request.ts";
import type { ProjectionSource } from "../../../vault-query/projections/projection-source.ts";

/** Even a source without a text has its elements. */
const FEWEST_TOKENS_PER_SOURCE = 20;

/** The sources as a model reads them to answer a question, as far as they fit. */
export function projectForBudget(
  sources: readonly ProjectionSource[],
  budget: number,
  policies: Pick<ProjectionOptions, "citationPolicy" | "contentPolicy"> = {},
): SourceProjection {
  const tokenBudget = Math.max(1, Math.floor(budget));
  const request = buildProjectionRequest("answer-question", {
    mode: "citation-card.v1",
    tokenBudget,
    ...policies,
  });
  // A collection can have thousands of texts, and each would be prepared in vain.
  const candidates = sources.slice(0, Math.ceil(tokenBudget / FEWEST_TOKENS_PER_SOURCE));
  return projectSources({ request, sources: candidates });
}

/** For sources that can't be put into a form for a model. */
export function estimateCoarsely(sources: readonly ProjectionSource[]): number {
  return sources.reduce((sum, { content }) => sum + estimateTokens(content ?? ""), 0);
}
