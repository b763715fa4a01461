import { expect, it } from "vitest";
import { blockifyHtmlContent } from "./blockify-html-content.ts";

const time = new Date("2024-05-01T08:00:00.250Z");
const blockify = (html: string, documentId = "a") => [
  ...blockifyHtmlContent(html, {
    documentUid: "doc",
    documentId,
    firstSequence: 1,
    ctime: time,
    mtime: time,
  }),
];
const contentsOf = (html: string) => blockify(html).map(({ content }) => content);

it.each([
  ["text without elements", "Just text", ["<p>Just text</p>"]],
  ["a picture by itself", '<p><img src="a.png"></p>', ['<img src="a.png">']],
  ["a picture in a text", '<div>See <img src="a.png"></div>', ['<div>See <img src="a.png"></div>']],
  [
    "pictures side by side",
    '<div><img src="a"><img src="b"></div>',
    ['<div><img src="a"><img src="b"></div>'],
  ],
  ["empty lines", "<div> <br> </div><div style='color: none'></div>", []],
  ["nothing to read", "<script>let a</script><style>p {}</style>", []],
  ["a program in a text", "<p>a<script>let a</script>b</p>", ["<p>ab</p>"]],
  [
    "lists and quotes",
    "<ul><li><p>a</p></li></ul><blockquote><p>b</p></blockquote>",
    ["<ul><li><p>a</p></li></ul>", "<blockquote><p>b</p></blockquote>"],
  ],
  [
    "text between blocks",
    "<article>a <b>b</b><section><h2>c</h2>d</section>e</article>",
    ["<p>a <b>b</b></p>", "<h2>c</h2>", "<p>d</p>", "<p>e</p>"],
  ],
  ["paragraphs in mere wrappers", "<article><span><p>a</p></span></article>", ["<p>a</p>"]],
  ["unclosed paragraphs", "<p>a<p>b", ["<p>a", "<p>b"]],
])("finds the blocks of %s", (_what, html, expected) => {
  expect(contentsOf(html)).toEqual(expected);
});

it("tells equal paragraphs apart, and those of other articles", () => {
  const uids = [...blockify("<p>a</p><p>a</p>"), ...blockify("<p>a</p>", "b")].map(
    ({ source_uid }) => source_uid,
  );
  expect(new Set(uids).size).toBe(3);
});

it("describes what a block is", () => {
  const [heading, list, link] = blockify(
    '<h2 class="x" id="y"> Two <i>words</i></h2><ol><li>a<li>b<li>c</ol><p><a href="/">a</a></p>',
  ).map(({ metadata }) => metadata!);
  expect(heading).toMatchObject({
    entity: {
      variant: "heading",
      properties: { heading_level: 2, title: "Two words", word_count: 2, created_at: "2024-05-01T08:00:00Z" },
    },
    shape: ["document", "item", "heading"],
    original: { htmlTag: "h2", attributes: { id: "y" } },
  });
  expect(list!.entity!.properties).toMatchObject({ list_type: "ordered", item_count: 3 });
  expect(link!.propertyFlags).toMatchObject({ hasLink: true, hasImage: false });
});

it("survives endless nesting", () => {
  expect(contentsOf(`${"<div>".repeat(20_000)}deep`).join()).toContain("deep");
});
