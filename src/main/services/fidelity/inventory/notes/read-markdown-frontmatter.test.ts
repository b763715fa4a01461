import { expect, it } from "vitest";
import { readMarkdownFrontmatter } from "./read-markdown-frontmatter.ts";

const DAY = Date.UTC(2024, 4, 6);

it.each([
  ["tags: [a, 'b']\ncreated: 2024-05-06", ["a", "b"], { created: DAY }],
  ['tags: one, "two",\nmodified: "2024-05-06"', ["one", "two"], { modified: DAY }],
  [
    "title: x\ntags:\n  - x\n- 'y z'\nother:\n- no tag\ndate: 2024-05-06T10:00",
    ["x", "y z"],
    { created: DAY + 36e5 * 10 },
  ],
  ["created: Draft 3", [], {}],
  ["", [], {}],
])("reads the tags and times of a note: %j", (properties, tags, timestamps) => {
  const text = `---\n${properties}\n--- \nText\n---\nmore`;
  const expected = { hasFrontmatter: true, tags, timestamps };
  expect(readMarkdownFrontmatter(text)).toEqual({ ...expected, body: "Text\n---\nmore" });
  const windowsText = text.replaceAll("\n", "\r\n");
  expect(readMarkdownFrontmatter(windowsText)).toEqual({ ...expected, body: "Text\r\n---\r\nmore" });
});

it.each(["---\ntags: a\n", "----\ntags: a\n---\n", "\n---\ntags: a\n---\n"])(
  "takes for text what isn't closed or begins otherwise: %j",
  (body) => expect(readMarkdownFrontmatter(body)).toMatchObject({ hasFrontmatter: false, body, tags: [] }),
);
