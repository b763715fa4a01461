/*
 * Checks the Markdown of a small tree as one exact text, with and without footnotes, and reads the
 * front matter back with a YAML parser, so that quoting is judged by its meaning and not by its
 * spelling.
 */
import { expect, it } from "vitest";
import { parse } from "yaml";
import { renderBlocksToMarkdown } from "./render-blocks-to-markdown.ts";

/**
 * The id equals the depth, so the root is 0, which is also the key of its footnotes below. The
 * title and the second key need quotes to survive in YAML.
 */
const row = (depth: number, content: string, transformed_content: string | null = null) => ({
  _id: depth,
  source_uid: `uid "${depth}"`,
  content,
  transformed_content,
  depth,
  metadata: JSON.stringify({ title: 'A "plan"\n', "tags: all": ["x"] }),
});

it("writes a heading with nested lists, in which each text stays whole", () => {
  const rows = [
    row(0, "Plan"),
    row(1, "", "- **first**"),
    row(2, "```js\nrun()\n\nend()\n```"),
    row(1, "1. last"),
  ];
  // The bullet that the second row brings along is not doubled, the code block is indented below
  // its item, and its blank line stays without trailing blanks.
  const text = "# Plan\n  - **first**\n    - ```js\n      run()\n\n      end()\n      ```\n  - 1. last";
  expect(renderBlocksToMarkdown(rows)).toBe(text);
  const footnoteDefinitions = new Map([[0, [{ id: "1", content: "A note" }]]]);
  expect(renderBlocksToMarkdown(rows, { footnoteDefinitions })).toBe(`${text}\n\n[^1]: A note`);
});

it("puts metadata of any kind in front", () => {
  // The text starts with the dividing line, so the first part is empty and skipped.
  const [, frontMatter = "", text] = renderBlocksToMarkdown([row(0, "# Plan")], {
    includeMetadata: true,
  }).split(/^---\n/m);
  expect(parse(frontMatter)).toEqual({
    source_uid: 'uid "0"',
    title: 'A "plan"\n',
    "tags: all": ["x"],
    exported_at: expect.stringMatching(/^\d{4}-.*Z$/),
  });
  expect(text).toBe("\n# Plan");
});
