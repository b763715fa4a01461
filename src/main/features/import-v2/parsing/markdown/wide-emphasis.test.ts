/*
 * Parses bold text that touches letters, signs or a link without blanks, mostly in Chinese,
 * Japanese and Korean, and checks both the remaining text and the number of bold marks.
 */
import { expect, it } from "vitest";
import { kestruneBlockParser } from "../parse-block.ts";

it.each([
  ["**重点：**内容**次要**", "重点：内容次要", 2],
  ["他说**“你好”**吗", "他说“你好”吗", 1],
  ["これは**「強調」**です", "これは「強調」です", 1],
  ["**인공지능(AI)**은", "인공지능(AI)은", 1],
  ["**看**[这里](https://a.example/b)**吧**", "看这里吧", 2],
  ["2**3**4 (**x**)", "234 (x)", 2],
])("finds bold text where no blanks stand between words: %s", (markdown, text, count) => {
  const parsed = kestruneBlockParser(markdown, "markdown");
  expect(parsed.text).toBe(`\uFFFC${text}`);
  expect(parsed.marks.filter(({ type }) => type === "strong")).toHaveLength(count);
});
