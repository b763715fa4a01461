/*
 * Holds describeModelCost to its wording for known, unknown and free prices, including an amount
 * under a cent and an amount of zero.
 */
import { expect, it } from "vitest";
import { describeModelCost } from "./describe-cost.ts";

it.each([
  ["openai", "gpt-5.5", 1.2, "$1.20"],
  ["openai", "gpt-9", 1.2, "Price not known, at most $1.20"],
  ["openai", "gpt-9", 0.001, "Price not known, under $0.01"],
  ["openai", "gpt-9", 0, "Price not known"],
  ["local-server", "qwen", 0, "Free"],
])("What %s charges for %s reads well: %d dollars", (provider, model, costUsd, text) => {
  expect(describeModelCost({ provider, model, costUsd })).toBe(text);
});
