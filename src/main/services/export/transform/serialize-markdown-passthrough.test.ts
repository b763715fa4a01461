/*
 * Checks that a Markdown note survives import and export unchanged, and that rows without a
 * recorded layout still become sound Markdown. The first tests send whole notes through the real
 * importer and compare the result as one string, so a single lost blank fails them. The others
 * build rows by hand to reach moved blocks, stale markers and unreadable metadata.
 */
import { expect, it } from "vitest";
import { blockifyMarkdown } from "../../../features/import-v2/shared/markdown/blockify-markdown.ts";
import { serializeMarkdownPassthrough } from "./serialize-markdown-passthrough.ts";

/** The rows that the export reads back of an imported note. */
async function importNote(markdown: string) {
  const { blocks } = await blockifyMarkdown(markdown, "Title", "note.md", {
    flavor: "gfm",
    includeDefinitions: true,
    keepsLayout: true,
    stableIdContext: {
      noteId: "note.md",
      noteTitle: "Title",
      notePath: "note.md",
      noteCreated: "",
      noteModified: "",
    },
  });
  // The path of a block includes the block itself, so a path of one entry means depth 0. Metadata
  // becomes a JSON text, as the writer expects of a row.
  return blocks.map(({ content, metadata }) => ({
    content,
    depth: metadata.idPath.length - 1,
    metadata: JSON.stringify(metadata),
  }));
}

/**
 * Ends with exactly one line break, as the writer closes a note with one. Any further sample has
 * to do the same.
 */
const EVERYDAY = `---
title: A *plan*
---
# One
Directly below
two lines

- a
  goes on
- b
  1. c

     second paragraph
  2. d
- [x] done
- [ ] open
- \`\`\`js
  run()

    more
  \`\`\`

9. nine
10. ten
    - under ten

> quote
> - item
>   goes on
>
> > inner
>
> end

## Two

> [!tip]- Title
> *body*
>
> more

| a | b |
|---|:-:|
| 1 | 2 |
***both*** &amp; [x]: y

---

~~~
code
~~~

    indented

      more

<div>
  html
</div>

Note[^1]

[^1]: text
[link]: http://example.org
`;

/**
 * Blanks carry the meaning here: tabs as indentation, two blanks behind a box, a quote sign
 * without a blank and a wide gap behind a dash.
 */
const TABS_AND_STARS = `* one
\t* two
\t  goes on

\t\t1. three
\t\t1. four

\t\ttext of two
\t+ [ ]  five


>quote
> 1) six
>    - seven

* * *

-   eight

    \`\`\`
    code
    \`\`\`
`;

it.each([
  ["everyday notes", EVERYDAY],
  ["the signs and blanks of its writer", TABS_AND_STARS],
])("gives a note back line for line: %s", async (_name, note) => {
  expect(serializeMarkdownPassthrough(await importNote(note))).toBe(note);
});

const row = (depth: number, content: string, metadata: object) => ({
  depth,
  content,
  metadata: JSON.stringify(metadata),
});

it("forgets the blanks of a block that lies elsewhere by now", () => {
  const item = { blockType: "listItem", markerType: "bullet", gapBefore: false };
  // The stored prefix of two tabs is eight columns wide where none are expected. Four or more
  // would make it code, so it is dropped, while the marker "* " stays.
  const rows = [row(0, "- a", { ...item, layout: { prefix: "\t\t", marker: "* " } }), row(1, "- b", item)];
  expect(serializeMarkdownPassthrough(rows)).toBe("* a\n  - b\n");
});

it("puts properties first and writes what other imports have left out", () => {
  const rows = [
    row(0, "Title", { blockType: "heading" }),
    row(1, "---\na: 1\n---", { blockType: "frontmatter" }),
    row(1, "first\n\nlast", { blockType: "callout", calloutType: "tip", title: "Tip", fold: "closed" }),
    row(1, "x = 1", { blockType: "code", language: "py", gapBefore: false }),
    row(1, "", { blockType: "list", ordered: true }),
    row(2, "7. one", { blockType: "listItem", ordered: true, listOrder: 1 }),
    row(2, "", { blockType: "list" }),
    row(3, "- [ ] two", { blockType: "listItem", markerType: "checkbox", isChecked: true, gapBefore: false }),
    row(1, "", { blockType: "thematicBreak" }),
    { depth: 1, content: "text", metadata: "{damaged" },
  ];
  // The stored "7." gives way to the list order 1, and the open box to isChecked. The second list
  // lies directly in the ordered one, not in its item, and gets three blanks from it, the width of
  // "1. ".
  expect(serializeMarkdownPassthrough(rows)).toBe(
    `---\na: 1\n---\n\nTitle\n\n> [!tip]- Tip\n> first\n>\n> last\n\`\`\`py\nx = 1\n\`\`\`\n\n1. one\n   - [x] two\n\n---\n\ntext\n`,
  );
  // Without rows there is no closing line break either.
  expect(serializeMarkdownPassthrough([])).toBe("");
});
