/*
 * Runs small pieces of HTML through the markdown plugin and compares what it leaves in the
 * metadata with exact strings, so that a changed blank line, space or backslash fails. Most cases
 * go through one helper that gives the versions of the content and its structure together, and a
 * second helper builds the HTML of tables. One group hands the markdown on to a block parser, to
 * see that typed signs come out as they went in. The last group calls the step to plain text by
 * itself, with markdown written by hand.
 */
import { expect, it } from "vitest";
import { kestruneBlockParser } from "../../../../parsing/parse-block.ts";
import { generateMarkdown } from "../plugins/generate-markdown.ts";
import { transformHtml } from "../testing/transform-html.ts";
import { markdownToPlainText } from "./markdown-to-plain-text.ts";

/**
 * A missing version spreads to nothing, so that a test then fails at its comparison and not in
 * here.
 */
const convert = (html: string, options = {}) => {
  const { contentVersions, contentStructure } = transformHtml(html, generateMarkdown(options)).metadata;
  return { ...contentVersions, structure: contentStructure };
};

// Spaces inside a format have to move out of it, as Markdown sees no end in signs behind a space:
// "<b>b </b>c" becomes "**b** c".
it.each([
  ["<p>a</p> <p>b</p>\n<p>c<br>d</p>", "a\n\nb\n\nc\nd"],
  ["a <b>b </b>c<i> <b><strong>d</strong></b></i> <u>e</u> <u>f</u>", "a **b** c ***d*** e f"],
  ["<b><p>a</p><p>b</p></b><i></i><strong><ul><li>c</ul></strong>", "a\n\nb\n\n- c"],
  ["Thanks<br>--<br>Bob<br>[1]: https://e.com<br>[a]", "Thanks\n\n--\nBob\n\\[1]: https://e.com\n[a]"],
  ["x<div>a</div><div>b<div>c</div></div>d<center>e</center>f", "x\na\nb\nc\nd\ne\nf"],
  ["<ul><li>a<ul><li>b</ul><li></ul><ol><li>c<li>d</ol>", "- a\n- b\n\n1. c\n1. d"],
  ["<h2>a<br><i>b</i></h2>c<hr>d<h3><img></h3><h1>e<ul><li>f", "## a *b*\n\nc\n\n---\n\nd\n\n# e\n- f"],
  ["<blockquote>a<br>b<blockquote><p>c<p>d</blockquote></blockquote>e", "> a\n> b\n\n> > c\n\n> > d\n\ne"],
  [
    "<pre>\n  a\n\n\n    b\n</pre><blockquote><pre>c\n\n d</pre></blockquote>",
    "```\n  a\n\n\n    b\n```\n\n> ```\n> c\n>\n>  d\n> ```",
  ],
  ["<ul><li><pre>a</pre></ul><code>c  d</code>", "-\n```\na\n```\n\n`c  d`"],
  ["\\\\nas\\_a is 2*3*4 * <code>\\_</code> C:\\", "\\\\\\nas\\\\\\_a is 2\\*3\\*4 * `\\_` C:\\\\"],
  ["<a href=u> a </a>b <a href=''>c</a> <a href=v><img src=i alt=d></a>", "[a](u) b c [![d](i)](v)"],
  ["<a href='mailto:a@e.com?subject=Hi (you) '>a</a>", "[a](mailto:a@e.com?subject=Hi%20%28you%29)"],
  ["a<img src=i width=1 height=1><img src=/track><noscript>b</noscript><!--c-->", "a"],
])("writes %s as markdown", (html, markdown) => {
  expect(convert(html).markdown).toBe(markdown);
});

/**
 * Splits each row at its spaces, so that "Ann Rome 5" makes three cells. HTML in a cell can
 * therefore hold no space of its own. Rows are joined by line breaks, which keeps a table whole
 * when it is put into a cell of another.
 */
const table = (...rows: string[]) =>
  `<table>${rows.map((row) => `<tr><td>${row.split(" ").join("</td><td>")}</td></tr>`).join("\n")}</table>`;

// Three rows or more are needed to get a table here, as two rows of two columns count as layout.
// In the last case four of the six cells hold a blank line, which is more than half, so that it is
// flattened too.
it.each([
  [
    "titles",
    table("Name City Age", "Ann Rome 5", "Bob|by"),
    "| Name | City | Age |\n| --- | --- | --- |\n| Ann | Rome | 5 |\n| Bob\\|by |  |  |",
  ],
  [
    "no titles",
    table("1 2", "3 4", "5 6"),
    "| Col1 | Col2 |\n| --- | --- |\n| 1 | 2 |\n| 3 | 4 |\n| 5 | 6 |",
  ],
  [
    "lines in its cells",
    table("A B", "c<div>d</div><div>e</div> f", "g h"),
    "| A | B |\n| --- | --- |\n| c d e | f |\n| g | h |",
  ],
  [
    "another one in a cell",
    table("A B", `${table("c", "d")} e`, "f g"),
    "| A | B |\n| --- | --- |\n| c d | e |\n| f | g |",
  ],
  ["only a layout", table("a b", "<div>c</div><div>d</div> e"), "a b\n\nc\nd\n\ne"],
  [
    "paragraphs in its cells",
    table("<p>a<p>b c", "<p>d<p>e <p>f<p>g", "<p>h<p>i j"),
    "a\n\nb\n\nc\n\nd\n\ne\n\nf\n\ng\n\nh\n\ni\n\nj",
  ],
])("writes a table with %s", (_, html, markdown) => {
  expect(convert(html).markdown).toBe(markdown);
});

// A single row counts as layout and is flattened by default. Without the detection the same row
// becomes a table, with "a" and "b" as its titles.
it("flattens tables, or takes every one for data, when asked to", () => {
  const html = table("a b");
  expect(convert(html, { tableStrategy: "flatten" }).markdown).toBe("a b");
  expect(convert(html, { detectLayoutTables: false }).markdown).toBe("| a | b |\n| --- | --- |");
  expect(convert(html, { preserveTables: false }).markdown).toBe("ab");
});

// The signs of the markdown count as words where white space sets them apart: "#", "A", "-",
// "[b](u)" and "c" make five.
it("tells the structure of the markdown", () => {
  const { structure } = convert("<h1>A</h1><ul><li><a href=u>b</a></ul>c");
  expect(structure).toEqual({
    headings: [{ level: 1, text: "A" }],
    sections: [{ type: "body", content: "# A\n\n- [b](u)\n\nc", wordCount: 5 }],
    hasLists: true,
    hasTables: false,
    hasLinks: true,
    hasImages: false,
  });
  // Even without words there is one section, and its count is 1, so a count above zero doesn't
  // prove that there is text.
  expect(convert("<p> ").structure?.sections).toEqual([{ type: "body", content: "", wordCount: 1 }]);
});

it.each([
  "__init__ of snake_case",
  "*this*, **that** and 2*3*4",
  "~~gone~~ `code` <b>tag</b> <!-- note -->",
  "[text](target) ![image](file) &amp;",
  "# 5",
  "+ 49 30 1234",
  "~~~",
  "https://e.com/_a_?b=*c*",
  "Ann <ann_@e.com>",
])("has readers of the markdown see %s as it was typed", (typed) => {
  // The ampersands have to be replaced first, or those of the new "&lt;" would be escaped once
  // more.
  const { markdown = "" } = convert(`<p>${typed.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}`);
  // The parser's text has U+FFFC before that of the paragraph.
  expect(kestruneBlockParser(markdown, "markdown").text).toBe(`\uFFFC${typed}`);
});

// Pictures have to go before links: "[![a](b)](c)" first becomes "[a](c)" and then "a". What
// follows the last closing parenthesis stays as it is, like "[open](".
it.each([
  ["# A\n\n[b](u) ![c](i) **d** *e* `f` g_h_i", "A\n\nb c d e f ghi"],
  ["a\n\n- b\n- c\n1. d\n>\n\ne\n---\nf", "a\nb\nc\nd\ne\n\nf"],
  ["[![a](b)](c) [open](", "a [open]("],
  ["> > **2\\*3** \\\\nas\\\\_a", "2*3 \\nas\\_a"],
])("reduces %j to plain text", (markdown, text) => {
  expect(markdownToPlainText(markdown)).toBe(text);
});
