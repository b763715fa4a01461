/*
 * Checks which titles scoreMatch lets through for a typed text, and that the higher score comes
 * first.
 */
import { expect, it } from "vitest";
import { scoreMatch } from "./score-match.ts";

const COMMANDS = [
  { title: "Settings" },
  { title: "Search everything" },
  { title: "Show or hide the sidebar" },
  { title: "Import something", keywords: "add source upload" },
  { title: "Sources" },
];

const find = (typed: string) =>
  COMMANDS.map((command) => ({ ...command, score: scoreMatch(typed, command) }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score)
    .map(({ title }) => title);

// For "source", the title "Sources" begins with it and scores 0.9, while the equal keyword of
// "Import something" counts 0.6 × 1.
it.each([
  ["set", ["Settings"]],
  ["Setings", ["Settings"]],
  ["serach", ["Search everything"]],
  ["every sea", ["Search everything"]],
  ["sohts", ["Show or hide the sidebar"]],
  ["source", ["Sources", "Import something"]],
  ["side", ["Show or hide the sidebar"]],
  ["search harbour", []],
  ["  ", []],
])("%s finds %j", (typed, titles) => expect(find(typed)).toEqual(titles));
