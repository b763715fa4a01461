/*
 * Checks the way from an answer's Markdown to the pieces sent to Telegram. Single constructs are
 * compared with their exact MarkdownV2. Long answers are cut and read back with `readMarkdownV2`,
 * so that what counts is the text and formatting a reader would see. The rest covers the ways out
 * to plain text: markup that yields nothing, links beyond the limit, formatting that is stopped,
 * and the cutting of plain text itself.
 */
import { expect, test } from "vitest";
import { readMarkdownV2 } from "../testing/read-markdown-v2.ts";
import { convertMarkdownToTelegram } from "./convert-markdown-to-telegram.ts";
import { formatAnswer } from "./format-answer.ts";
import { formatInThread } from "./format-in-thread.ts";
import { splitMessage, toPlainPieces } from "./split-message.ts";

// Some less obvious rows: bold inside a heading adds no second pair of `*`, a lone picture leaves
// nothing, blank input comes back unchanged, and a quotation within a quotation or a list item
// loses its own sign.
test.each([
  ["# Title", "*Title*"],
  ["## 1. **Bold** and more", "*1\\. Bold and more*"],
  ["one\n\ntwo.", "one\n\ntwo\\."],
  ["***both*** and ~~gone~~", "_*both*_ and ~gone~"],
  ["3. a\n4. b\n5. c", "3\\. a\n4\\. b\n5\\. c"],
  ["- a\n  - b\n    - c\n- d", "• a\n  • b\n    • c\n• d"],
  ["- [x] done\n- [ ] open", "• ☑ done\n• ☐ open"],
  ["[]()", "\\[\\]\\(\\)"],
  ["[a.b](https://x.example/a_(b))", "[a\\.b](https://x.example/a_(b\\))"],
  ["![a picture](x.png)", ""],
  ["| a | b |\n|---|---|\n| 1 | 2.5 |", "a \\| b\n1 \\| 2\\.5"],
  ["   ", "   "],
  ["`a.b*c\\`", "`a.b*c\\\\`"],
  ["```js\na.b('`')\n```", "```js\na.b('\\`')\n```"],
  ["```\nx\n```", "```\nx\n```"],
  ["> a\n> b\n>\n> c", ">a\n>b\n>c"],
  ["- > quoted", "• quoted"],
  ["> > inner", ">inner"],
  ["Use List<T> or <your name>,<br>not <b>this</b>", "Use List<T\\> or <your name\\>,\nnot this"],
])("%j becomes %j", (markdown, expected) => {
  expect(convertMarkdownToTelegram(markdown)).toBe(expected);
  // The result is dropped: this can only fail the test by throwing, which guards against a wrong
  // expectation in the table.
  readMarkdownV2(expected);
});

test("a long answer is cut where it reads well, and every piece stands alone", () => {
  const row = (index: number) => `| ${index} | **value ${index}** |`;
  const markdown = [
    "## All of it",
    "A sentence with *emphasis*, and [a link](https://example.org/a_b). ".repeat(12),
    `\`\`\`ts\n${Array.from({ length: 40 }, (_, index) => `const value${index} = "\`${index}\`";`).join("\n")}\n\`\`\``,
    `| no | text |\n|---|---|\n${Array.from({ length: 40 }, (_, index) => row(index)).join("\n")}`,
    Array.from({ length: 60 }, (_, index) => `${index + 1}. Step no. ${index + 1}`).join("\n"),
    `> ${"quoted words ".repeat(60)}`,
    `**${"😀".repeat(400)}**`,
  ].join("\n\n");

  const pieces = formatAnswer({ markdown, limit: 500 });
  const seen = pieces.map(({ formatted }) => readMarkdownV2(formatted ?? ""));

  // The limit applies to the formatted text, including its signs and backslashes.
  expect(Math.max(...pieces.map(({ formatted = "" }) => formatted.length))).toBeLessThanOrEqual(500);
  const text = seen.map((piece) => piece.text).join("\n");
  for (let index = 0; index < 40; index++) {
    expect(text).toContain(`const value${index} = "\`${index}\`";\n`);
    expect(text).toContain(`${index} | value ${index}\n`);
  }
  for (let index = 1; index <= 60; index++) expect(text).toContain(`${index}. Step no. ${index}\n`);
  expect(text.match(/emphasis/g)).toHaveLength(12);
  expect(text.match(/quoted words/g)).toHaveLength(60);
  // 400 emoji are 800 UTF-16 units, so the bold text must be cut at a limit of 500. A pair cut in
  // half would no longer match and would lower the count.
  expect(text.match(/😀/gu)).toHaveLength(400);
  const code = seen.flatMap(({ entities }) => entities.filter(({ type }) => type === "pre"));
  // The code block is cut as well, and each part must be fenced anew with its language.
  expect(code.length).toBeGreaterThan(1);
  expect(new Set(code.map(({ language }) => language))).toEqual(new Set(["ts"]));
});

test("a cut item of a list goes on without a second marker", () => {
  const pieces = formatAnswer({ markdown: `1. ${"word ".repeat(50)}\n2. end`, limit: 100 });
  // The first item has about 250 characters and spans several pieces, yet only one of them may
  // show `1. `.
  expect(
    pieces.filter(({ plain }) => /^\d\. /m.test(plain)).map(({ plain }) => plain.match(/\d\. /g)),
  ).toEqual([["1. "], ["2. "]]);
});

test("what Telegram can't format is still sent whole", () => {
  const picture = "![only](picture.png)";
  // The picture renders to nothing, so its Markdown is sent instead.
  expect(formatAnswer({ markdown: picture, limit: 100 })).toEqual([{ plain: picture }]);
  const address = `https://example.org/${"a".repeat(150)}`;
  const pieces = formatAnswer({ markdown: `[link](${address})`, limit: 100 });
  // The address alone has 170 characters. Joined without a separator, the pieces must give it back
  // without loss.
  expect(pieces.map(({ plain }) => plain).join("")).toBe(`link (${address})`);
});

test("an answer that takes too long to format comes as it was written", async () => {
  const answer = { markdown: "**Bold**", limit: 100 };
  expect(await formatInThread(answer)).toEqual([{ formatted: "*Bold*", plain: "Bold" }]);
  const markdown = "**Bold** text\n\n".repeat(20_000);
  // With 0 ms the run is aborted, and as the limit equals the length, the 300,000 characters come
  // back in one piece.
  expect(await formatInThread({ markdown, limit: markdown.length }, 0)).toEqual([{ plain: markdown }]);
});

test("blank pieces, which Telegram refuses, are left out", () => {
  // 22 characters are cut into 8, 8 and 6; the middle piece is all spaces and is dropped.
  expect(toPlainPieces(`a${" ".repeat(20)}b`, 8)).toEqual([{ plain: "a       " }, { plain: "     b" }]);
});

// A cut at a line break swallows that break, a break too near the start is passed over, and an
// emoji that would straddle the limit moves to the next piece whole.
test.each([
  ["abcdefgh", 8, ["abcdefgh"]],
  ["abcdefghi", 8, ["abcdefgh", "i"]],
  ["abcdef\n\nghi", 8, ["abcdef\n", "ghi"]],
  ["abcde\nfghijk\nl", 8, ["abcde", "fghijk\nl"]],
  ["a\nbcdefghijk", 8, ["a\nbcdefg", "hijk"]],
  ["abcdefg😀h", 8, ["abcdefg", "😀h"]],
])("the plain text %j is cut at %i", (text, limit, expected) => {
  expect(splitMessage(text, limit)).toEqual(expected);
});
