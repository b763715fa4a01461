/*
 * Sends whole mails through the presets, mostly the one for archives, and compares the markdown
 * and metadata that come out. This is where the plugins are tested together, so a change to one of
 * them or to their order can show up here. The shared helper also checks that no plugin reported
 * an error and that the metadata fits its schema.
 */
import { expect, it } from "vitest";
import { type EmailMetadata, EmailMetadataSchema } from "./email-metadata.ts";
import { type PresetName, preset } from "./presets.ts";

function read(html: string, name: PresetName = "mbox-archive") {
  const { data, error } = preset(name).processSync(html);
  if (!data) throw error;
  // A result can be there although errors were listed, so the list is checked as well.
  expect(data.processingInfo.errors).toEqual([]);
  const metadata: EmailMetadata = EmailMetadataSchema.parse(data.metadata);
  return { metadata, markdown: metadata.contentVersions?.markdown };
}

// The archive preset leaves addresses out of the markdown, so the link shows up as plain text and
// its address in the metadata. The hard space in a span of its own must still part "End" from
// "of", and the signature stays in the full markdown.
it("reads a reply as it is shown", () => {
  const { markdown, metadata } = read(
    "<div dir=ltr>Hello <b>world</b> again,<div><br></div><div>see <a href='https://example.com/x'>this page</a>.</div>\n" +
      "<div>Next line<br></div><div>&nbsp;</div><div>End<span>&nbsp;</span>of it</div><ul>\n<li><p>one</p></li> <li>two<ul><li>three</li></ul></li></ul>" +
      "<div class=gmail_signature>Jane</div></div><br>" +
      "<div class=gmail_quote><div>On Tue, 2 May 2023, Bob wrote:<br></div><blockquote><div>Hi</div></blockquote></div>",
  );
  expect(markdown).toBe(
    "Hello **world** again,\n\nsee this page.\nNext line\n\nEnd of it\n\n- one\n- two\n- three\n\nJane\n\n" +
      "On Tue, 2 May 2023, Bob wrote:\n\n> Hi",
  );
  expect(metadata.context).toMatchObject({ isReply: true, isForward: false });
  expect(metadata.extractedLinks).toMatchObject([{ url: "https://example.com/x", text: "this page" }]);
});

// The outer tables are mere layout and vanish, while the one with header cells becomes a markdown
// table, where the bar in "Tea | hot" is escaped and a line break turns into a space. The font
// size of zero on the cells hides nothing, as the inner div sets its own. The heading around the
// logo leaves no empty heading behind, and the image of one pixel is counted but not catalogued.
it("reads a newsletter without what is hidden or only counts its readers", () => {
  const { markdown, metadata } = read(
    "<html><head><title>News</title><style>p{}</style></head><body>" +
      "<div style='display:none;font-size:1px'>Preview &zwnj;&nbsp;&zwnj;</div>" +
      "<!--[if mso]><table><tr><td>Only in Outlook<![endif]-->" +
      "<table width='100%'><tr><td style='font-size:0px'><table><tr><td style='font-size:0'>" +
      "<div style='font-size:13px;line-height:0'><h1><img src=https://e.com/logo.png></h1><h2>Hi,</h2>news <i>for</i> you</div>" +
      "</td></tr><tr><td><table><tr><th>Item</th><th>Price</th></tr><tr><td><p>Tea | hot</p></td><td>$4</td></tr>" +
      "<tr><td>Mug</td><td>$9<br>(new)</td></tr></table></td></tr></table></td></tr></table>" +
      "<img src=https://e.com/o width=1 height=1></body></html>",
  );
  expect(markdown).toBe(
    "## Hi,\n\nnews *for* you\n\n| Item | Price |\n| --- | --- |\n| Tea \\| hot | $4 |\n| Mug | $9 (new) |",
  );
  expect(metadata.extractedImages).toMatchObject([{ src: "https://e.com/logo.png" }]);
  expect(metadata.imageStatistics?.trackingPixelsRemoved).toBe(1);
});

// The archive preset turns off the removal of forms, without which this mail would come out empty.
it("reads mails that are forms", () => {
  const mail =
    "<form action=x><p>How was it?</p><select><option>Good<option>Bad</select><button>Send</button></form>";
  expect(read(mail).markdown).toBe("How was it?\n\nGood\nBad\nSend");
});

// Line breaks count inside the preformatted part, but after it "a\nb" is one line again. The break
// inside the bold text must end up behind the closing asterisks. In a code block, bold text gets
// no asterisks and double spaces stay.
it("keeps the lines of preformatted mails", () => {
  expect(read("<div style='white-space: pre-wrap'>Hi,\n\none\n  <b>two\n</b>three</div>a\nb").markdown).toBe(
    "Hi,\n\none\n**two**\nthree\na b",
  );
  expect(read("<pre>Hi,\n\n<b>two</b>  spaces\n<span>x</span>\n<span>y</span></pre>").markdown).toBe(
    "```\nHi,\n\ntwo  spaces\nx\ny\n```",
  );
});

it.each([
  ["basic", "Hi [site](https://e.com) ![Cat](https://e.com/cat.png)", undefined],
  ["full", "Hi [site](https://e.com) ![Cat](https://e.com/cat.png)", "Hi"],
  ["ml-ready", "Hi [site](https://e.com)", "Hi"],
  ["security", "Hi site", undefined],
] as const)("writes links and images as the preset %s wants it", (name, firstLine, primaryContent) => {
  const { metadata, markdown } = read(
    "<p>Hi</p><p><a href=https://e.com>site</a></p><p><img src=https://e.com/cat.png alt=Cat></p><p>Sent from my phone</p>",
    name,
  );
  // Each space in the table of cases stands for a gap between blocks: "Hi site" becomes
  // "Hi\n\nsite". The cases can't hold other spaces for that reason.
  const expected = firstLine.split(" ").join("\n\n");
  expect(markdown).toBe(`${expected}\n\nSent from my phone`);
  // The last column just tells whether the closing phrase is cut off. Its "Hi" is not compared
  // itself.
  expect(metadata.contentVersions?.primaryContent).toBe(primaryContent ? expected : markdown);
});

it("knows only its own presets, and gives each caller a parser of its own", () => {
  // "constructor" is found on every plain object through its prototype, so a lookup that doesn't
  // ask for own keys would accept it.
  for (const name of ["Basic", "mbox", "constructor"]) {
    expect(() => preset(name as PresetName)).toThrow(`Unknown preset: ${name}`);
  }
  preset("basic").use({ name: "more", transform: (tree) => tree });
  const { data } = preset("basic").processSync("<p>x");
  expect(data?.processingInfo.pluginExecutionOrder).not.toContain("more");
});

// Depth is the point here: code that calls itself once per level could run out of stack. Counting
// each x shows that no text was lost or written twice on the way.
it.each([
  ["nested tables", "<table><tr><td>x", 5000],
  ["nested blocks", "<div>x", 5000],
  ["elements that are closed in the wrong order", "<b><div></b>x", 5000],
  ["formats that nobody closed", "<p><b>x", 5000],
])("reads a mail of endless %s to its end", (_, markup, times) => {
  const { markdown } = read(`${markup.repeat(times)}end`);
  expect(markdown).toMatch(/end$/);
  expect(markdown?.match(/x/g)).toHaveLength(times);
});
