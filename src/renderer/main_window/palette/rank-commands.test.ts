/*
 * Checks how rankCommands spreads the fitting commands over its lists, and what
 * findSimilarCommands finds for misspelt words.
 */
import { expect, it } from "vitest";
import { findSimilarCommands, rankCommands } from "./rank-commands.ts";

/**
 * The order matters: "Import from Evernote" stands first, and both import commands score 1 for
 * "import", so only their count of words, 2 against 3, puts "Import something" ahead.
 */
const COMMANDS = [
  { title: "Import from Evernote" },
  { title: "Settings" },
  { title: "Search everything" },
  { title: "Show or hide the sidebar" },
  { title: "Import something", keywords: "add source upload recipient" },
  { title: "Sources" },
  { title: "Source notes", isPlace: true as const },
  { title: "Süße Küche", isPlace: true as const },
];

const titlesOf = (commands: readonly { readonly title: string }[]) => commands.map(({ title }) => title);

// "source" shows all three lists: "Sources" begins with it, "Source notes" is a place, and "Import
// something" has it only as a keyword. "sohts" are the initials of "Show or hide the sidebar".
it.each([
  ["set", ["Settings"], [], []],
  ["import", ["Import something", "Import from Evernote"], [], []],
  ["source", ["Sources"], ["Source notes"], ["Import something"]],
  ["every sea", [], [], ["Search everything"]],
  ["sohts", [], [], ["Show or hide the sidebar"]],
  ["side", [], [], ["Show or hide the sidebar"]],
  ["recipe", [], [], []],
  ["kuche", [], ["Süße Küche"], []],
  ["Setings", [], [], []],
  ["search harbour", [], [], []],
  ["  ", [], [], []],
])("%s names %j, then fits %j and %j", (typed, named, places, others) => {
  const ranked = rankCommands(typed, COMMANDS);
  expect([ranked.named, ranked.places, ranked.others].map(titlesOf)).toEqual([named, places, others]);
});

// Both places score 1, as each typed word equals a word of the title, so the score can't part
// them.
it("A place whose whole name was typed comes before all others", () => {
  const { namedPlaces, places } = rankCommands("suße kuche", [
    { title: "Süße Küche 2", isPlace: true },
    { title: "Süße Küche", isPlace: true },
  ]);
  expect([namedPlaces, places].map(titlesOf)).toEqual([["Süße Küche"], ["Süße Küche 2"]]);
});

// Each word needs a likeness: "harbour" has none, which rules out the whole text.
it.each([
  ["Setings", ["Settings"]],
  ["serach", ["Search everything"]],
  ["serach harbour", []],
])("%s is nearly %j", (typed, titles) => {
  expect(titlesOf(findSimilarCommands(typed, COMMANDS))).toEqual(titles);
});
