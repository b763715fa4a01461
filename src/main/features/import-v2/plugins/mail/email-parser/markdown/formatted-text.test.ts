/*
 * Checks that links and crossed-out, raised or lowered text, which the plain markdown goes
 * without, come back in the right paragraphs. HTML runs through the preset parser and `writeText`,
 * and `FormattedText` then writes each paragraph of the resulting markdown. Other cases make sure
 * that a mail can't bring in addresses or notes of its own, and that long links stay within
 * bounds.
 */
import { expect, it } from "vitest";
import { splitContentIntoParagraphs } from "../../split-content-into-paragraphs.ts";
import { preset } from "../presets.ts";
import { writeText } from "../write-text.ts";
import { FormattedText } from "./formatted-text.ts";

const parser = preset("mbox-archive");

/** The paragraphs of a mail as they were formatted, where that says more than their text. */
function format(html: string): (string | undefined)[] {
  const { markdown, noted = "" } = writeText(parser, html).versions!;
  // One instance has to serve all paragraphs in their order, since it searches on from the end of
  // the last one it found.
  const formatted = new FormattedText(noted);
  return splitContentIntoParagraphs(markdown).map((paragraph) => formatted.writeParagraph(paragraph));
}

const U = "https://x.org/a?b";
/**
 * The address goes into the attribute unescaped, so cases can hold character references, but a
 * double quote would end it.
 */
const link = (html: string, address = U) => `<a href="${address}">${html}</a>`;

it.each([
  ["a plain text", "<p>a <b>b</b></p>", [undefined]],
  ["a style", '<p style="text-decoration:line-through red">a<p>b', ["~~a~~", undefined]],
  [
    "crossed-out words beside others",
    "a<s>b</s> <s>c</s><del>d</del> <s>~e</s>",
    ["a<s>b</s> ~~cd~~ <s>~e</s>"],
  ],
  ["formats within each other", `<b>${link("a")}</b><sub><s>b</s></sub>`, [`[**a**](${U})<sub>~~b~~</sub>`]],
  [
    "a link around all of a card",
    link("<h2>a</h2><p>b<br>c</p><ul><li>d<li>e</ul>"),
    [`## [a](${U})`, `[b\nc](${U})`, `- [d](${U})\n- [e](${U})`],
  ],
  [
    "a link around a table",
    link("<table><tr><td>A<td>B<tr><td>c<td>d<tr><td>e<td>f</table>"),
    [`| [A](${U}) | [B](${U}) |\n| --- | --- |\n| [c](${U}) | [d](${U}) |\n| [e](${U}) | [f](${U}) |`],
  ],
  ["quotes", `<blockquote>${link("a<br>b")}</blockquote>`, [`> [a\n> b](${U})`]],
  [
    "lists that go on",
    "<ol><li>a</ol>b<ol start=2><li>c<ol><li>d<li>e</ol><li>f</ol>",
    [undefined, "b\n\n2. c\n1) d\n2) e\n3. f"],
  ],
  ["code", `<code>${link("a")}</code> ${link("<code>b</code>")}`, [`\`a\` [\`b\`](${U})`]],
  [
    "signs that could end a link, or go on with it",
    `https://a.org/${link("b")}${link("c\\ ", "https://b.org")}`,
    [`<https://a.org/>[b](${U})[c\\\\](https://b.org)`],
  ],
  ["an address that stands there", `${link(U, U)} ${link("a@x.org", "mailto:a@x.org")}`, [undefined]],
  [
    "pictures that are links",
    `<img src=a alt=no>${link("<img src=b alt='Your ticket'>for you")}<p>${link("<img src=b alt=' '>")}</p>`,
    [`[Your ticket for you](${U})`],
  ],
  [
    "signs in an address",
    link("a", "https://x.org/(b)|c]\n&amp;copy;"),
    ["[a](https://x.org/%28b%29%7Cc%5D&amp;copy;)"],
  ],
])("writes %s", (_, html, paragraphs) => {
  // Entries stand for paragraphs, and undefined for one whose formatted version says no more than
  // its text.
  expect(format(html)).toEqual(paragraphs);
});

it.each([
  [
    "what would run",
    ["javascript:x", " java&#10;script:x", "data:text/html,x", "file:///x", "#x"]
      .map((address) => link("a", address))
      .join(" "),
    undefined,
  ],
  ["pictures", `Hi!${link("a")} ${link("<img src=https://x.org/p.png>")}`, `Hi\\![a](${U})`],
  ["a text that would be another link", link("a](https://evil.org) b"), `[a\\](https://evil.org) b](${U})`],
  ["notes of its own", `${link("a")}&#1;b&#2;c&#3;`, `[a](${U})bc`],
])("keeps a mail from bringing %s", (_, html, paragraph) => {
  // All of these mails are a single paragraph. Where undefined is expected, none of the addresses
  // may have become a link.
  expect(format(html)).toEqual([paragraph]);
});

it("gives up on links that would fill the memory", () => {
  // Nothing closes the link, so it reaches over 5000 paragraphs. Written out in each, its address
  // of 10,014 characters would come to about 50 million. It fits into `ROOM_OF_ADDRESSES` once, so
  // that limit alone doesn't help.
  const address = `https://x.org/${"a".repeat(10_000)}`;
  const paragraphs = format(`<a href="${address}">${"<p>a".repeat(5000)}`);
  // Giving up the links must not lose paragraphs.
  expect(paragraphs).toHaveLength(5000);
  // `join` writes undefined as nothing, so only paragraphs with formats add to the length.
  expect(paragraphs.join("").length).toBeLessThan(10_000_000);
});
