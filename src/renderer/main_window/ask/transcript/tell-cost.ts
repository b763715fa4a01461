import type { ThreadArtifact } from "../../../../../shared/agent/thread-artifact.ts";

const DOLLARS = { style: "currency", currency: "USD", currencyDisplay: "narrowSymbol" } as const;
const dollars = new Intl.NumberFormat(undefined, { ...DOLLARS, maximumSignificantDigits: 2 });

/** What the models took for an answer. Nothing where they cost nothing. */
export function tellCost(artifacts: readonly ThreadArtifact[]): string | undefined {
  const costs = artifacts.map(({ kind, details }) => (kind === "usage" ? Number(details.estimatedCost) : 0));
  const total = costs.filter(Number.isFinite).reduce((sum, cost) => sum + cost, 0);
  return total > 0 ? dollars.format(total) : undefined;
}
