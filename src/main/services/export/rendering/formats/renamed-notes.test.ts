/*
 * Checks how links follow notes whose file names had to change, and which texts stay as they are.
 */
import { expect, it } from "vitest";
import type { DocumentRow } from "../../working-database/rows.ts";
import { RenamedNotes } from "./renamed-notes.ts";

/**
 * Home.md keeps its path, so it is never recorded, and links to it stay.
 */
const NOTES = new RenamedNotes([
  { source: "What is love?.md", path: "What is love-.md" },
  { source: "sub/a: b.md", path: "sub/a- b.md" },
  { source: "Home.md", path: "Home.md" },
]);

const row = (content: string, metadata: object) =>
  ({ content, metadata: JSON.stringify(metadata) }) as DocumentRow;

// A case without an expected text, or with undefined, has to come back unchanged. In a table the
// bar before the shown name is escaped, since a bare one would end the cell.
it.each([
  [
    "[[What is love?]] [[what is love?#Verse|it]]",
    "[[What is love-|What is love?]] [[What is love-#Verse|it]]",
  ],
  ["![[What is love?]] [[sub/a: b]]", "![[What is love-]] [[sub/a- b|sub/a: b]]"],
  ["| [[a: b]] |", "| [[a- b\\|a: b]] |", { blockType: "table" }],
  ["[it](../What%20is%20love%3F.md#x) [it](<a: b.md>)", "[it](../What%20is%20love-.md#x) [it](<a- b.md>)"],
  ['[it]: a:%20b.md "It"', '[it]: a-%20b.md "It"'],
  ["`[[What is love?]]` [[Home]] [[love?]] [x](Home.md) [[sea.png]]"],
  ["```\n[[What is love?]]\n```", undefined, { blockType: "code" }],
])(
  "leads links to the new names of notes, and changes nothing else: %s",
  (text, expected = text, metadata?: object) => {
    // The note lies in a folder, so "../What%20is%20love%3F.md" is resolved from sub and written
    // relative to it again.
    const note = { source: "sub/c.md", path: "sub/c.md" };
    expect(NOTES.linkIn(row(text, metadata ?? {}), note).content).toBe(expected);
  },
);

it("changes callouts, which are written from what they were", () => {
  // The content needs a link too: linkIn returns a row without one before it looks at rawContent.
  const callout = row("see [[a: b]]", { blockType: "callout", rawContent: "> [!tip]\n> see [[a: b]]" });
  const { metadata } = NOTES.linkIn(callout, { source: "c.md", path: "c.md" });
  expect(JSON.parse(metadata!)).toMatchObject({ rawContent: "> [!tip]\n> see [[a- b|a: b]]" });
});
