/*
 * Checks the wording for the entries of a single source, and the common word for the entries of
 * several.
 */
import { expect, it } from "vitest";
import { describeEntries, nameAllEntries } from "./describe-entries.ts";

it.each([
  ["mbox", 14, 0, "14 messages"],
  ["outlook-pst", 16, 2, "14 messages and 2 other entries"],
  ["outlook-pst", 6, 6, "6 entries"],
  ["claude-code-local", 2, 1, "1 conversation and 1 other entry"],
  ["claude-code-local", 0, 0, "0 conversations"],
])("says what a source of %s with %i entries holds, %i of them of other kinds", (name, all, others, text) => {
  expect(describeEntries({ datasourceName: name }, { all, others })).toBe(text);
});

it.each([
  [["mbox", "outlook-pst"], 0, "messages"],
  [["mbox", "outlook-pst"], 1, "entries"],
  [["mbox", "chatgpt"], 0, "entries"],
])("finds a word for what %j hold together, %i of it of other kinds", (names, others, word) => {
  // The index serves as `_id`, and only `_id` 1 has a count. So the entries of other kinds belong
  // to the second source, while the first has no count at all.
  const datastores = names.map((datasourceName, _id) => ({ _id, datasourceName }));
  expect(nameAllEntries(datastores, new Map([[1, { all: 9, others }]]))[1]).toBe(word);
});
