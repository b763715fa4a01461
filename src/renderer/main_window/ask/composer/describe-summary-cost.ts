import type { ForkPreview } from "../../../../../shared/agent/agent-threads.ts";

const LEAST_SHOWN_USD = 0.01;

const dollars = new Intl.NumberFormat(undefined, {
  style: "currency",
  currency: "USD",
  currencyDisplay: "narrowSymbol",
});

type Cost = Pick<ForkPreview, "summarizedMessageCount" | "estimatedCostUsd">;

/** What it takes to tell another provider what was said. */
export function describeSummaryCost(
  { summarizedMessageCount, estimatedCostUsd }: Cost,
  writer: string,
): string {
  if (summarizedMessageCount === 0) return "That costs nothing: all of it is taken over as it is.";
  const summary = `${writer} sums up all but the latest messages for it`;
  if (estimatedCostUsd === null) return `${summary}. What that costs is not known here.`;
  if (estimatedCostUsd === 0) return `${summary}, which costs nothing.`;
  const shown = dollars.format(toShownCost(estimatedCostUsd));
  return `${summary}, which costs ${estimatedCostUsd < LEAST_SHOWN_USD ? "less than" : "about"} ${shown}.`;
}

/** What somebody agrees to who has read the description: whole cents, and no less than is expected. */
export const toShownCost = (usd: number): number => Math.ceil(usd / LEAST_SHOWN_USD) * LEAST_SHOWN_USD;
