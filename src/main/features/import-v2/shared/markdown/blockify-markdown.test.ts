/*
 * Checks how a markdown text becomes nested blocks: their types, contents, parents, order, gaps,
 * metadata and ids. Most tests pass lines to blockify, which runs blockifyMarkdown with the shared
 * OPTIONS, and compare the result as the indented lines that outline makes of it. One test calls
 * blockifyNode on a fresh tree instead, to see lists that no earlier step has flattened. The last
 * group has texts that fall back to plain paragraphs with a warning.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { blockifyMarkdown } from "./blockify-markdown.ts";
import { blockifyNode } from "./blockify-node.ts";
import { MarkdownSource } from "./markdown-source.ts";
import { type BlockifyMarkdownOptions, type MarkdownBlock, startWalk } from "./markdown-walk.ts";

/**
 * The root block is left out only when includeFileRoot is exactly false, so it must be named here.
 * Tests that need the root or the definitions spread these options and change one.
 */
const OPTIONS: BlockifyMarkdownOptions = {
  flavor: "gfm",
  includeFileRoot: false,
  stableIdContext: {
    noteId: "note",
    noteTitle: "Tea",
    noteCreated: "2024-05-01T12:00:00.000Z",
    noteModified: "2024-05-01T12:00:00.000Z",
    notePath: "tea.md",
    resourcePath: "files",
  },
  defaultCtime: new Date(1000),
};

// Gives console.warn back after the tests that silence it.
afterEach(() => vi.restoreAllMocks());

async function blockify(...lines: readonly string[]): Promise<MarkdownBlock[]> {
  return (await blockifyMarkdown(lines.join("\n"), "Tea", "tea.md", OPTIONS)).blocks;
}

/** Each block's type and content, below the content of its parent. */
function outline(blocks: readonly MarkdownBlock[]): string[] {
  return blocks.map(({ content, metadata }) => {
    // A block at the top has two entries in its idPath and gets no indentation; each level below
    // adds one entry and two spaces.
    const indentation = "  ".repeat(metadata.idPath.length - 2);
    return `${indentation}${metadata.blockType}: ${content}`;
  });
}

it("puts each text under its heading, and each heading under the one above it", async () => {
  // "## C" is deeper than "# A" but not than "### B", so it closes B and becomes its neighbour.
  const blocks = await blockify("---", "tags: x", "---", "# A", "one", "### B", "two", "## C", "# D");
  expect(outline(blocks)).toEqual([
    "frontmatter: ---\ntags: x\n---",
    "heading: # A",
    "  paragraph: one",
    "  heading: ### B",
    "    paragraph: two",
    "  heading: ## C",
    "heading: # D",
  ]);
  // The sequence counts among the children of one parent and starts at 0 for each: under A stand
  // "one" with 0, B with 1 and C with 2.
  expect(blocks.map(({ sequence }) => sequence)).toEqual([0, 1, 0, 1, 0, 2, 2]);
  expect(blocks[2]).toMatchObject({ container: blocks[1]?.source_uid, mtime: new Date(1000) });
});

it("starts with a block for the whole text and counts the blocks", async () => {
  const options = { ...OPTIONS, includeFileRoot: true };
  // Even an empty text has its root, which takes the id of the note and its title as content. Its
  // sequence of -1 stands outside the count of the others.
  const empty = await blockifyMarkdown("", "Tea", "tea.md", options);
  expect(empty.blocks).toMatchObject([
    { source_uid: "note", content: "Tea", container: null, sequence: -1, is_entry: true, is_boundary: true },
  ]);
  const { stats } = await blockifyMarkdown("# A\n\n## B\n\nx", "Tea", "tea.md", options);
  // The root is counted too: one file, two headings and a paragraph make 4. Types that don't occur
  // are listed with 0.
  expect(stats).toMatchObject({
    totalBlocks: 4,
    blockTypeCount: { file: 1, heading: 2, paragraph: 1, html: 0 },
    maxHeadingDepth: 2,
  });
});

describe("lists", () => {
  it("become their items", async () => {
    const blocks = await blockify("3. one", "4. two", "   - [x] done", "", "* three");
    expect(outline(blocks)).toEqual([
      "listItem: 3. one",
      "listItem: 4. two",
      "  listItem: - done",
      "listItem: - three",
    ]);
    // The start is the number of the list's first item, and listOrder is the item's own: 3 and 4.
    expect(blocks[1]?.metadata).toMatchObject({
      ordered: true,
      listOrder: 4,
      start: 3,
      markerType: "number",
    });
    // The box is gone from the content, so only the metadata still tells that it was ticked.
    expect(blocks[2]?.metadata).toMatchObject({ depth: 1, markerType: "checkbox", isChecked: true });
  });

  it("keep what else lies in an item, free of its indentation", async () => {
    const blocks = await blockify(
      "1. Run this:",
      "",
      "    ```py",
      "    if tea:",
      "        drink()",
      "    ```",
      "",
      "   Then wait",
      "   a little.",
      "   - > cup",
      "     > ```",
      "     >   milk",
      "     > ```",
    );
    // The fence is indented by four spaces, and each line of the code loses as many: eight before
    // "drink()" leave four. The last item begins with a quote, so it has no text of its own, and
    // the quote becomes its child.
    expect(outline(blocks)).toEqual([
      "listItem: 1. Run this:",
      "  code: ```py\nif tea:\n    drink()\n```",
      "  paragraph: Then wait\na little.",
      "  listItem: - ",
      "    blockquote: cup\n```\n  milk\n```",
      "      paragraph: cup",
      "      code: ```\n  milk\n```",
    ]);
  });

  it("that still hold their items become blocks of their own", () => {
    // This tree hasn't gone through flattenListItems, so the list nodes still exist and give
    // blocks with empty content. Here the box stays in the text.
    const source = new MarkdownSource("- [x] one\n  1. two\n- [ ] three");
    const blocks = blockifyNode(source.tree.children[0]!, startWalk(source, "note"), OPTIONS);
    expect(outline(blocks)).toEqual([
      "list: ",
      "  listItem: - [x] one",
      "    list: ",
      "      listItem: 1. two",
      "  listItem: - [ ] three",
    ]);
    expect(blocks[1]?.metadata).toMatchObject({ checked: true, depth: 0 });
  });
});

describe("quotes", () => {
  it("hold blocks without the marks of the quote", async () => {
    // Each quote loses only its own marks, so the outer one still shows "> three". The last line
    // has no mark at all, yet continues the innermost paragraph, as markdown allows.
    expect(outline(await blockify("> # A", "> one", "> two", ">", "> > three", "lazy"))).toEqual([
      "blockquote: # A\none\ntwo\n\n> three\nlazy",
      "  heading: # A",
      "    paragraph: one\ntwo",
      "    blockquote: three\nlazy",
      "      paragraph: three\nlazy",
    ]);
  });

  it("may be indented, as may the code in them", async () => {
    const [, code] = await blockify("> ```", "  > milk", ">  tea", " > ```");
    // One space after the mark belongs to it, so of the two before "tea" one is left.
    expect(code?.content).toBe("```\nmilk\n tea\n```");
    expect((await blockify("  ```", "  milk", "    tea", "  ```"))[0]?.content).toBe("```\nmilk\n  tea\n```");
  });

  // Upper case doesn't matter, and "caution" is another word for "warning". An unknown type
  // becomes a note that has the type as its title, so that the word isn't lost.
  it.each([
    ["[!warning]- Careful", { calloutType: "warning", rawType: "warning", title: "Careful", fold: "closed" }],
    ["[!CAUTION]+", { calloutType: "warning", rawType: "CAUTION", title: "", fold: "open" }],
    ["[!recipe]", { calloutType: "note", rawType: "recipe", title: "recipe", fold: "none" }],
  ])("with the header %s are callouts", async (header, metadata) => {
    const [callout, ...others] = await blockify(`> ${header}`, "> It is **hot**.", "> - tea", "> - milk");
    expect(callout).toMatchObject({ content: "It is hot.\n\ntea\n\nmilk", metadata });
    expect(callout?.metadata.rawContent).toBe(`> ${header}\n> It is **hot**.\n> - tea\n> - milk`);
    // What lies in a callout is part of its content and gives no further blocks.
    expect(others).toEqual([]);
  });
});

it("knows the whole title of a callout, however it is formatted", async () => {
  // The formatted words of the title end up in the content as well, since they are nodes of their
  // own behind the plain beginning.
  const [callout] = await blockify("> [!note] Mind *the* `gap`", "> [here](x)");
  expect(callout).toMatchObject({ content: "the gap\nhere", metadata: { title: "Mind the gap" } });
  // The carriage return at the end of the header must not keep it from being read as one.
  const [fromWindows] = await blockify("> [!tip] Mind *the* gap\r", "> here\r");
  expect(fromWindows?.metadata).toMatchObject({ blockType: "callout", title: "Mind the gap" });
});

it("keeps the order of an item that begins with a quote", async () => {
  // "two" must not move up into the empty item, or it would come before the quote.
  expect(outline(await blockify("- > one", "", "  two"))).toEqual([
    "listItem: - ",
    "  blockquote: one",
    "    paragraph: one",
    "  paragraph: two",
  ]);
});

it("marks the first text after a blank line", async () => {
  const blocks = await blockify("# A", "one", "", "", "two", "", "> three", "***");
  // The blank line before the quote marks both the quote and the paragraph in it, hence three
  // times true in a row.
  expect(blocks.map(({ metadata }) => metadata.gapBefore)).toEqual([false, false, true, true, true, false]);
  const quoted = await blockify("> > [!note]", "> > one", ">", "> - two", ">", "> > three");
  expect(quoted.slice(1).map(({ metadata }) => metadata.gapBefore)).toEqual([false, true, true, true]);
});

it("keeps beside each text what stands elsewhere and is needed to read it", async () => {
  const text = [
    "[a][X] and[^n]",
    "",
    "- ![b][x]",
    "",
    "no [c]",
    "",
    '[x]: <a b.png> "T"',
    "",
    "[^n]: See [a][x]",
  ];
  const options = { ...OPTIONS, includeDefinitions: true };
  const { blocks } = await blockifyMarkdown(text.join("\n"), "Tea", "tea.md", options);
  // "[X]" finds "[x]", since case doesn't count in labels. "[c]" has no definition, so its block
  // gets nothing.
  const definitions = ['[x]: <a b.png> "T"'];
  const [note] = blocks.slice(-1);
  const footnotes = [{ name: "n", target_uid: note!.source_uid, number: 1 }];
  expect(note!.metadata.footnoteNumber).toBe(1);
  const kept = blocks.map(({ metadata }) => [metadata.definitions, metadata.footnotes]);
  expect(kept).toEqual(
    [[definitions, footnotes], [definitions], [], [], [definitions]].map(([a, b]) => [a, b]),
  );
});

it("knows the cells of a table, the language of code and what refers to files", async () => {
  const blocks = await blockify(
    "| a | **b** |",
    "|---|---|",
    "| 1 | [2](x.pdf) |",
    "",
    "~~~js",
    "~~~",
    "",
    "[a]: b",
  );
  // The definition at the end gives no block, because OPTIONS doesn't ask for any.
  expect(blocks.map(({ metadata }) => metadata)).toMatchObject([
    { parsed: { headers: ["a", "b"], rows: [["1", "2"]] }, resourcePath: "files" },
    { blockType: "code", language: "js" },
  ]);
  // Neither a web address nor a place in the same text is a file.
  const [web] = await blockify("[web](https://example.org) [below](#x)");
  expect(web?.metadata).not.toHaveProperty("resourcePath");
});

it("shows a pasted page as code, but leaves a few pieces of HTML alone", async () => {
  // Five pieces in a row become one block with the blank lines between them; two stay as they are.
  const page = ["<main>", "<p>`a`</p>", "<p>b</p>", "<p>c</p>", "</main>"];
  expect(outline(await blockify(page.join("\n\n")))).toEqual([
    `code: \`\`\`html\n${page.join("\n\n")}\n\`\`\``,
  ]);
  expect(outline(await blockify("<p>", "", "</p>"))).toEqual(["html: <p>", "html: </p>"]);
});

it("gives each block an id that only its own place and text decide", async () => {
  const text = ["\uFEFF# A", "same", "", "same", "", "1. x", "2. y"];
  const blocks = await blockify(...text);
  const uids = blocks.map(({ source_uid }) => source_uid);
  // The two equal paragraphs need different ids too.
  expect(new Set(uids).size).toBe(5);
  expect(outline(blocks)[0]).toBe("heading: # A");
  // The new item shifts the numbers of x and y, and still their ids stay: neither the number nor a
  // new neighbour may count.
  const longer = await blockify(...text.slice(0, 5), "1. new", "2. x", "3. y", "", "end");
  expect(longer.map(({ source_uid }) => source_uid)).toEqual(expect.arrayContaining(uids));
});

describe("a text that was made by no writer", () => {
  it.each([
    ["quotes in quotes", `${"> ".repeat(300)}deep`],
    ["more of them than the stack bears", `${"> ".repeat(4000)}deep`],
    ["marks without end", "*a*, ".repeat(6000).trim()],
  ])("stays one block: %s", async (_, text) => {
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    expect(outline(await blockify(text))).toEqual([`paragraph: ${text}`]);
    // The warning shows that the text took the fallback and wasn't merely parsed into one
    // paragraph.
    expect(warn).toHaveBeenCalledOnce();
  });
});
