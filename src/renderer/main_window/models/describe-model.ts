import type { CatalogModel } from "../../../../shared/models/catalog-model.ts";
import { findModelPricing } from "../../../../shared/models/price-request.ts";
import { formatShortCount } from "../formats/numbers.ts";
import { isPaidByToken } from "./model-id.ts";

const DOLLARS = { style: "currency", currency: "USD", currencyDisplay: "narrowSymbol" } as const;
const wholeDollars = new Intl.NumberFormat(undefined, { ...DOLLARS, maximumFractionDigits: 0 });
const dollarsAndCents = new Intl.NumberFormat(undefined, { ...DOLLARS, maximumFractionDigits: 3 });

/** What the prices of `describeModel` are for. */
export const PRICE_UNIT = "a million tokens (about 750,000 words) that go in, and that come out";

/** "Sees pictures · 1M tokens at once · $2 in, $12 out". Empty where nothing is known of the model. */
export const describeModel = (model: CatalogModel): string =>
  [...listAbilities(model), ...listPrices(model)].join(" · ");

function listAbilities({ capabilities }: CatalogModel): readonly string[] {
  if (!capabilities) return [];
  const { imageInput, contextWindow } = capabilities;
  return [imageInput ? "Sees pictures" : "Text only", `${formatShortCount(contextWindow)} tokens at once`];
}

/** Models on this computer cost nothing, and others have prices of their own. */
function listPrices(model: CatalogModel): readonly string[] {
  if (!isPaidByToken(model)) return [];
  const pricing = findModelPricing(model.providerModelId);
  if (!pricing) return ["Price not known here"];
  const { prompt, completion, longContext } = pricing;
  const price = `${pricePerMillion(prompt)} in, ${pricePerMillion(completion)} out`;
  if (!longContext) return [price];
  return [`${price}, more beyond ${formatShortCount(longContext.thresholdInputTokens)} tokens`];
}

function pricePerMillion(pricePerToken: number): string {
  const price = Number((pricePerToken * 1e6).toPrecision(6));
  return (Number.isInteger(price) ? wholeDollars : dollarsAndCents).format(price);
}
