import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import { findModelPricing, priceRequest } from "../../../../../shared/models/price-request.ts";
import { formatDollars } from "../../formats/numbers.ts";
import { isPaidByToken } from "../../models/model-id.ts";

const CHARS_PER_TOKEN = 4;
/** What a grade is given by, and which tools were used. */
const RUBRIC_TOKENS = 800;
/** With what the model thinks before it writes. */
const VERDICT_TOKENS = 2000;

/** Takes the length of the question with its answer, in characters. */
export function describeGradingCost(
  chars: number,
  model: Pick<CatalogModel, "runtime" | "executionTargetId" | "providerModelId">,
): string {
  if (!isPaidByToken(model)) return "That costs nothing.";
  const pricing = findModelPricing(model.providerModelId);
  if (!pricing) return "What that costs is not known here.";
  const promptTokens = RUBRIC_TOKENS + chars / CHARS_PER_TOKEN;
  const price = priceRequest(pricing, { promptTokens, completionTokens: VERDICT_TOKENS });
  const amount = formatDollars(price);
  return `That costs ${amount.startsWith("under") ? amount : `about ${amount}`}.`;
}
