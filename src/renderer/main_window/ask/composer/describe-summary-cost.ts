import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import { findModelPricing, priceRequest } from "../../../../../shared/models/price-request.ts";

export interface SummarySize {
  readonly messageCount: number;
  /** Of all messages. */
  readonly chars: number;
}

/** They go along word for word. */
const LATEST_MESSAGES = 2;
const CHARS_PER_TOKEN = 4;
const SUMMARY_TOKENS = 2000;
const LEAST_SHOWN_USD = 0.01;

const dollars = new Intl.NumberFormat(undefined, {
  ...{ style: "currency", currency: "USD", currencyDisplay: "narrowSymbol" },
});

/** What it takes to tell another provider what was said. */
export function describeSummaryCost(
  size: SummarySize | undefined,
  {
    displayName,
    runtime,
    providerModelId,
  }: Pick<CatalogModel, "displayName" | "runtime" | "providerModelId">,
): string {
  if (size && size.messageCount <= LATEST_MESSAGES)
    return "That costs nothing: all of it is taken over as it is.";
  const summary = `${displayName} sums up all but the latest messages for it`;
  if (runtime !== "internal-cloud") return `${summary}, which costs nothing.`;
  const pricing = findModelPricing(providerModelId);
  if (!size || !pricing) return `${summary}. What that costs is not known here.`;
  const usage = { promptTokens: size.chars / CHARS_PER_TOKEN, completionTokens: SUMMARY_TOKENS };
  const price = priceRequest(pricing, usage);
  const amount =
    price < LEAST_SHOWN_USD
      ? `less than ${dollars.format(LEAST_SHOWN_USD)}`
      : `about ${dollars.format(price)}`;
  return `${summary}, which costs ${amount}.`;
}
