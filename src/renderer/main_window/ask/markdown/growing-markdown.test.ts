/*
 * Checks `GrowingMarkdown` from the outside: that reading a text piece by piece ends in the same
 * content as reading it at once, that unfinished marks stay hidden, and that citations and
 * footnotes come out as the right nodes.
 */
import { expect, it } from "vitest";
import { type ContentNode, textOf } from "../../content/content-tree.ts";
import { GrowingMarkdown } from "./growing-markdown.ts";

const TEXT = `The **early** ferry [S1, B2] costs \\(2 \\cdot 3\\) euros.

- pier
  1. hat

     and coat
- ticket

| Day | Time |
|---|---:|
| Monday | 8:15 |

\`\`\`ts
const open = "**";

\`\`\`
    indented, as [[a note]](kestrune://block/7) {{block:12}}

Text under
===
See [the site][1].

[1]: https://example.com
`;

const textsOf = (sections: readonly (readonly ContentNode[])[]) =>
  sections.map((section) => section.map(textOf).join(""));

// The loop stops one letter short, and the last read gets the whole text with `isGrowing` false.
// `TEXT` ends with the definition of `[1]`, which comes after the link that uses it, so that read
// must start over for the link to find its address.
it("reads a text that grows letter by letter as it reads the whole", () => {
  const markdown = new GrowingMarkdown();
  let shown = markdown.read("", true);
  for (let length = 1; length < TEXT.length; length += 1) {
    const next = markdown.read(TEXT.slice(0, length), true);
    // What stands above the last two sections is never drawn again.
    for (const [index, section] of shown.slice(0, -2).entries()) expect(next[index]).toBe(section);
    shown = next;
  }
  expect(markdown.read(TEXT, false)).toEqual(new GrowingMarkdown().read(TEXT, false));
});

it.each([
  ["Take the **ear", "Take the ear"],
  ["Take the **", "Take the "],
  ["Call `run", "Call run"],
  ["It leaves early [S", "It leaves early "],
  ["See [the site](https://exa", "See the site"],
  ["So $$t = \\frac{4", "So "],
  ["```\n**a", "**a"],
])("shows no half of a mark in %j", (text, shown) => {
  // The parser drops spaces at the end of a paragraph, hence `trimEnd`: "Take the " is read as
  // "Take the".
  expect(textsOf(new GrowingMarkdown().read(text, true))).toEqual([shown.trimEnd()]);
});

it("leads to the entries that a text cites and names", () => {
  const [[paragraph] = []] = new GrowingMarkdown().read(
    "A [S1, N2] and [it](kestrune://block/7) {{block:8}}",
    false,
  );
  const mentions = typeof paragraph === "object" ? paragraph.children : [];
  // Plain strings between the mentions are skipped. One bracket with two handles must give two
  // mentions, in the order of the text.
  expect(mentions.flatMap((node) => (typeof node === "object" ? node.attributes : []))).toEqual([
    { handle: "S1" },
    { handle: "N2" },
    { blockId: "7" },
    { blockId: "8" },
  ]);
});

it("counts footnotes as in a book, whatever they are called", () => {
  const text = "Sail[^wind], row[^arms], sail[^wind].\n\n[^arms]: Slow\n[^wind]: Fast";
  const sections = new GrowingMarkdown().read(text, false);
  // "wind" is referred to first and gets 1, though "arms" is defined first. The notes stay where
  // they were written, so their numbers come out as 2 and 1.
  expect(textsOf(sections)).toEqual(["Sail1, row2, sail1.", "Slow", "Fast"]);
  const notes = sections.slice(1).flatMap(([note]) => (typeof note === "object" ? note.attributes : []));
  expect(notes).toEqual([{ order: 2 }, { order: 1 }]);
});
