/*
 * Checks the sentences on which models can take a text and on how long it is.
 */
import { expect, it } from "vitest";
import type { CatalogModel } from "../../../../shared/models/catalog-model.ts";
import { describeFit, describeSize } from "./describe-size.ts";

const model = (displayName: string, contextWindow?: number) =>
  ({ displayName, ...(contextWindow && { capabilities: { contextWindow } }) }) as CatalogModel;

const SMALL = model("Small", 8_000);
const LARGE = model("Large", 200_000);

// “Small” has room for 6,400 tokens of text and “Large” for 160,000, which is 80% of their
// windows. “Unknown” has no window and isn't counted among the 2 models. Without models, the usual
// limits decide.
it.each([
  [5_000, [SMALL, LARGE], "Fits each of your models."],
  [7_000, [SMALL, LARGE, model("Unknown")], "Fits 1 of your 2 models. Too long for “Small”."],
  [190_000, [SMALL, LARGE], "Too long for each of your models. They can read it part by part."],
  [50_000, [], "Fits the models of all large services."],
  [2_000_000, [], "Too long for any model to read at once. It can be read part by part."],
])("%i tokens and these models: %#", (tokens, models, fit) => {
  expect(describeFit(tokens, models)).toBe(fit);
});

// Nothing still counts as 1 word, and 212 words are too few for pages.
it.each([
  [0, "About 1 word"],
  [212, "About 210 words"],
  [12_345, "About 12,000 words, or 31 pages"],
])("%i words are “%s”", (words, size) => {
  expect(describeSize(words)).toBe(size);
});
