/*
 * Checks that listParts splits a total into named parts and leaves out the empty ones.
 */
import { expect, it } from "vitest";
import { listParts } from "./list-parts.ts";

it("names all that a model has read, with attached texts and summaries", () => {
  const estimated = {
    systemPromptTokens: 300,
    historyTokens: 20,
    userMessageTokens: 9,
    toolCatalogTokens: 3000,
    retrievalTokens: 0,
    derivedTokens: 0,
    totalTokens: 5429,
  };
  const attachment = { type: "attachment", tokenEstimate: 2000 };
  const sources = [{ ...attachment, selectedCount: 1, omittedCount: 0, trimmedCount: 0 }];
  // The first row is what remains: 5429 - (9 + 2000 + 300 + 3000) = 120, which is more than the 20
  // of historyTokens.
  expect(listParts({ estimated, sources })).toEqual([
    ["What was said before", 120],
    ["The question", 9],
    ["Attached", 2000],
    ["Instructions", 300],
    ["What its tools can do", 3000],
  ]);
});
