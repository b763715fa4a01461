/*
 * Checks which tags readNoteFacts keeps, by the subtype of the note.
 */
import { expect, it } from "vitest";
import { readNoteFacts } from "./note-facts.ts";

it.each([
  ["of any program for notes", { subtype: "diary-day" }, ["sea"]],
  ["only once where they stand in the text", { subtype: "apple-notes-note" }, []],
])("shows the tags %s", (_which, entity, tags) => {
  // The tag stands there twice to show that duplicates are dropped.
  const note = { type: "Note", properties: { tags: ["sea", "sea"] }, ...entity };
  expect(readNoteFacts(note)?.tags).toEqual(tags);
});
