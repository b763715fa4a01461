/*
 * Checks how compose orders, drops and refuses contributions, and how findTier gets a tier back
 * out of the result. Each case starts from a valid developer-tier text and overrides only the
 * details that matter to it.
 */
import { expect, it } from "vitest";
import { compose, findTier } from "./compose-prompt.ts";
import type { PromptContribution } from "./prompt-contribution.ts";

const text = (content: string, details: Partial<PromptContribution> = {}): PromptContribution => ({
  id: "note",
  tier: "developer",
  priority: 0,
  mutableBy: "developer",
  source: "",
  content,
  ...details,
});

it("orders the texts of a prompt by tier, then by priority", () => {
  // Given out of order on purpose. "Second" and "As second" share priority 2, so they must keep
  // the order in which they were given.
  const prompt = compose([
    text("Documents", { tier: "user" }),
    text("Second", { priority: 2 }),
    text("First", { priority: 1 }),
    text("As second", { priority: 2 }),
    text("Rules", { tier: "system", priority: 100 }),
  ]);
  // Leaves out the marker lines, so that only the texts are compared.
  expect(prompt.split("\n").filter((line) => !line.startsWith("<"))).toEqual([
    "Rules",
    "First",
    "Second",
    "As second",
    "Documents",
  ]);
  expect(findTier(prompt, "developer")).toMatch(/^<.+>\nFirst\nSecond\nAs second\n<.+>$/);
  expect(findTier(compose([text("Only")]), "user")).toBeUndefined();
  // Blank texts leave no empty markers behind.
  expect(compose([text(" "), text("", { tier: "user" })])).toBe("");
  expect(compose([])).toBe("");
});

it.each<[object, string]>([
  [{ id: "" }, 'PromptContribution is missing required field "id"'],
  [{ tier: "admin" }, 'PromptContribution note has invalid tier "admin"'],
  [{ priority: "1" }, "PromptContribution note has invalid priority"],
  [{ mutableBy: undefined }, 'PromptContribution note has invalid mutableBy "undefined"'],
  [{ source: undefined }, 'PromptContribution note is missing required field "source"'],
  [{ content: null }, 'PromptContribution note is missing required field "content"'],
])("refuses a text with %j", (details, message) => {
  // The faulty text comes second, so validation has to go beyond the first.
  expect(() => compose([text("Fine"), text("Faulty", details)])).toThrow(message);
});
