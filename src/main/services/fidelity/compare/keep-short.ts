import type { DimensionResult } from "../../../../../shared/fidelity/dimension-result.ts";
import { sortIssues } from "./sort-issues.ts";

const MOST_LISTED = 1000;

/** Results are stored and read as a whole. The gravest of very many findings tell enough, and the scores know all of them. */
export function keepShort({ detail, issues, ...result }: DimensionResult): DimensionResult {
  const shorten = (value: unknown) => (Array.isArray(value) ? value.slice(0, MOST_LISTED) : value);
  return {
    ...result,
    detail: Object.fromEntries(Object.entries(detail).map(([name, value]) => [name, shorten(value)])),
    issues: issues.length > MOST_LISTED ? sortIssues(issues).slice(0, MOST_LISTED) : issues,
  };
}
