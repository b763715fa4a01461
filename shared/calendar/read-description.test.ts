/*
 * Checks descriptions by writing them out again as text, so that a link or deletion whose range is
 * off by one character shows up as a misplaced bracket or tilde.
 */
import { fromHtml } from "hast-util-from-html";
import { expect, it } from "vitest";
import { writeText } from "../reading/write-text.ts";
import { readDescription } from "./read-description.ts";

/**
 * `readDescription` leaves the parser to its caller. As a fragment, the HTML gets no html, head or
 * body elements around it.
 */
const read = (description: string) =>
  readDescription(description, (html) => fromHtml(html, { fragment: true }));

// The first text holds no known tag, so it skips the parser and keeps its angle brackets. An
// ordered list counts on from its `start`.
it.each([
  ["plain text", "a < b\n\n*c* <https://a.example>", "a < b\n\n*c* <https://a.example>"],
  [
    "links",
    'Hi,<br><a href="https://a.example/b?c=1&amp;d">Join <b>here</b></a>!',
    "Hi,\n[Join here](https://a.example/b?c=1&d)!",
  ],
  ["an address that stands there", '<a href="https://a.example/">https://a.example</a>', "https://a.example"],
  [
    "what is crossed out",
    "<s>Room 5</s> Room 7<p><del>Bring <a href='https://a.example'>tea</a></del></p>",
    "~~Room 5~~ Room 7\n\n~~Bring [tea](https://a.example)~~",
  ],
  ["what nobody sees", "<p>a<span hidden><s>b</s></span><style>c</style> d</p>", "a d"],
  [
    "lists",
    "<ul><li>a<li> <p><a href='https://a.example'>b</a></p></ul><ol start=2><li>c</li> <li>d</ol>",
    "- a\n\n- [b](https://a.example)\n\n2. c\n3. d",
  ],
  ["what would run", "<a href='javascript:x'>a</a>", "a"],
])("reads %s", (_, description, text) => {
  expect(writeText(read(description))).toBe(text);
});
