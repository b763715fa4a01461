/*
 * Tests how the JSON input of a tool call becomes readable blocks. Each case runs through the
 * whole of kestruneBlockParser, with metadata that marks the text as a Claude tool use, and
 * compares the shown text and the blocks together.
 */
import { expect, it } from "vitest";
import { kestruneBlockParser } from "./parse-block.ts";

const metadata = {
  processed_data: { datasource: "claude", blockType: "assistant_tool_use", contentType: "raw" },
};
/**
 * Gives the text with "|" for each marker, then type and attributes of the blocks in the order of
 * those markers.
 */
const read = (text: string) => {
  const { text: shown, blocks } = kestruneBlockParser(text, "plain-text", metadata);
  return [shown.replaceAll("\uFFFC", "|"), ...blocks.map(({ type, attributes }) => [type, attributes])];
};

// Without a command in the input, a file text counts as "create" and a replacement as "update".
// Replacements become a diff, old lines first: "x\ny" to "z" reads "-x", "-y", "+z". Markup is
// read in "Letter.md" but kept as typed in "note.txt". For "/a.py" the other fields stand in a
// paragraph before the code, without the empty note.
it.each([
  {
    what: "a document",
    input: { id: "a", type: "text/markdown", title: "Rye", command: "create", content: "# One\n\n*two*" },
    shown: [
      "||One|two",
      ["artifact", { artifactId: "a", artifactType: "text/markdown", title: "Rye", command: "create" }],
      ["heading", { level: 1 }],
      ["paragraph", {}],
    ],
  },
  {
    what: "a change of a document",
    input: { id: "a", command: "update", old_str: "x\ny", new_str: "z" },
    shown: [
      "||-x\n-y\n+z",
      ["artifact", { artifactId: "a", command: "update" }],
      ["fence", { info: "diff" }],
    ],
  },
  {
    what: "a letter in a file",
    input: { path: "/home/claude/Letter.md", description: "For Ann", file_text: "# Rent\n\nDear *Ann*" },
    shown: [
      "||Rent|Dear Ann",
      ["artifact", { artifactType: "text/markdown", title: "Letter.md", command: "create" }],
      ["heading", { level: 1 }],
      ["paragraph", {}],
    ],
  },
  {
    what: "a letter without markup",
    input: { path: "note.txt", file_text: "Dear *Ann*,\nrent" },
    shown: [
      "||Dear *Ann*,\nrent",
      ["artifact", { artifactType: "text/plain", title: "note.txt", command: "create" }],
      ["paragraph", {}],
    ],
  },
  {
    what: "a change of a letter",
    input: {
      path: "/home/claude/Letter.md",
      old_str: "900 euros",
      new_str: "850 euros",
      description: "Rent",
    },
    shown: [
      "||-900 euros\n+850 euros",
      ["artifact", { title: "Letter.md", command: "update" }],
      ["fence", { info: "diff" }],
    ],
  },
  {
    what: "a file and what is said of it",
    input: { path: "/a.py", file_text: "1\n2", note: "", count: 2 },
    shown: ["|path: /a.py\ncount: 2|1\n2", ["paragraph", {}], ["fence", { info: "py" }]],
  },
])("what a tool was given can be read: $what", ({ input, shown }) => {
  expect(read(JSON.stringify(input))).toEqual(shown);
});

// The asterisks show that such a text isn't read as Markdown either.
it("a text that is no record stays as it is", () => {
  expect(read("[1]\n*a*")).toEqual(["|[1]\n*a*", ["paragraph", {}]]);
});
