/*
 * Runs texts with their import metadata through the parser and the renderer, and compares what
 * comes out in each export format. `write` takes the whole path: it parses the content into
 * annotations, builds a block context from the same metadata and renders both. The tables vary
 * format, metadata and source, since the same text may be code, a quotation, a task or a typed
 * message depending on them. Web page output still carries the marks around its tags, so those
 * tests strip them or match loosely.
 */
import { expect, it } from "vitest";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { kestruneBlockParser } from "../../../features/import-v2/parsing/parse-block.ts";
import { textDatasourceOf } from "../../../features/import-v2/parsing/text-datasource.ts";
import { createDefaultTransformerRegistry } from "./create-default-transformer-registry.ts";
import { escapeAroundTags, withoutTags } from "./marked-tags.ts";
import { renderAnnotatedText } from "./render-annotations.ts";
import { createTransformContextFactory } from "./transform-context-factory.ts";

/** A text as its import annotates it, in the target format. */
function write(targetFormat: string, content: string, metadata: PlainRecord, sourceFormat = "claude-code") {
  // A datasource found in the metadata decides how the text is parsed, while the context below
  // still gets `sourceFormat`. The two can differ, as for a mail that was parsed as Markdown.
  const { text, blocks, marks } = kestruneBlockParser(
    content,
    textDatasourceOf(metadata) ?? sourceFormat,
    metadata,
  );
  const parts = { targetFormat, sourceFormat, options: {}, config: {}, datastoreId: "7" };
  // The context gets the metadata as a JSON string, as a row stores it, and it must be the same
  // metadata that the parser got.
  const row = { _id: 1, source_uid: "a", tree_depth: 1, metadata: JSON.stringify(metadata) };
  return renderAnnotatedText({
    content,
    annotationsText: text,
    registry: createDefaultTransformerRegistry([targetFormat]),
    annotationsBlocks: JSON.stringify(blocks),
    annotationsMarks: JSON.stringify(marks),
    context: createTransformContextFactory(parts).createForBlock(row),
  }).output;
}

/**
 * `readBlock` needs both "raw" and one of its code types to turn the whole text into a single
 * fence. The tool's name is written only for calls, so the results below expect no "Tool:" line.
 */
const tool = (blockType: string) => ({ processed_data: { contentType: "raw", blockType, toolName: "Bash" } });
/**
 * Holds what Markdown would change: asterisks, indentation, blank lines, a tab and "<". Its own
 * run of three backticks forces a fence of four.
 */
const RESULT = "ls *_a*\n    ```\n\n\n\tb < 5";

it.each([
  ["markdown", tool("tool_result"), RESULT, `\`\`\`\`\n${RESULT}\n\`\`\`\``],
  ["markdown", tool("lifecycle"), "a\n  b", "```\na\n  b\n```"],
  ["markdown", tool("tool_use"), "ls", "Tool: `Bash`\n\n```\nls\n```"],
  ["enex", tool("tool_result"), RESULT, `<pre>${RESULT.replace("<", "&lt;")}</pre>`],
  ["markdown", { blockType: "blockquote" }, "Never *do*\n\n- that", "> Never *do*\n>\n> - that"],
  ["enex", { blockType: "blockquote" }, "Never", "<blockquote><p>Never</p></blockquote>"],
  ["markdown", { shape: ["list", "container", "highlight"] }, "Never", "> Never"],
  ["roam-json", { blockType: "blockquote" }, "Never\n\nthat", "> Never\n\n> that"],
  ["markdown", { blockType: "callout", rawType: "tip", title: "Mind" }, "it", "> [!tip] Mind\n> it"],
  [
    "enex",
    { blockType: "callout", calloutType: "tip", title: "Mind" },
    "it",
    "<blockquote><div><strong>Mind</strong></div><p>it</p></blockquote>",
  ],
  ["markdown", { blockType: "callout", rawContent: "> [!tip]\n> - it\n" }, "it", "> [!tip]\n> - it"],
  ["markdown", { markerType: "checkbox", isChecked: true }, "- tea", "- [x] tea"],
  ["enex", { markerType: "checkbox" }, "- tea", '<ul><li><p><en-todo checked="false"/>tea</p></li></ul>'],
  ["html", { markerType: "checkbox", isChecked: true }, "- tea", "[x] tea"],
  ["roam-json", { markerType: "checkbox", isChecked: true }, "- tea", "{{[[DONE]]}} tea"],
  ["enex", { processed_data: { speaker: "Al", timestamp: "0:03" } }, "Al  0:03\nHello", "<p>Hello</p>"],
  ["markdown", { original: { ":block/heading": "2" } }, "Trips **2024**", "## Trips **2024**"],
  ["csv", {}, "€ ~~19~~ 12<sup>99</sup>", "€ ~~19~~ 12^99"],
  ["roam-json", {}, "€ ~~19~~ 12<sup>99</sup>", "€ ~~19~~ 12^99"],
  [
    "markdown",
    { blockType: "frontmatter", processed_data: { parserDatasource: "markdown" } },
    "---\ntags:\n  - sea\n---",
    "```yaml\ntags:\n  - sea\n```",
  ],
] as const)("writes in %s what the import keeps beside a text: %j", (format, metadata, text, expected) => {
  // The source stays "claude-code" here, so the results depend on format, metadata and text alone.
  expect(write(format, text, metadata)).toBe(expected);
});

// With Roam as the source too, both lines stay in one quotation. The blockquote case above, from
// another source, gets a sign before each of its two paragraphs.
it("gives a quotation back to Roam as it was there", () => {
  expect(write("roam-json", "> Never\nthat", {}, "roam-research")).toBe("> Never\nthat");
});

// The state stands in the text itself here, with empty metadata, unlike the checkbox cases above
// that take it from `isChecked`.
it.each([
  ["markdown", "[x] tea"],
  ["html", "[x] tea"],
  ["enex", '<p><en-todo checked="true"/> tea</p>'],
  ["roam-json", "{{[[DONE]]}} tea"],
])("tells in %s whether a task of an outline is done", (format, expected) => {
  expect(write(format, "{{[[DONE]]}} tea", {}, "roam-research")).toBe(expected);
});

it("keeps the heading of an attribute", () => {
  const metadata = { original: { ":block/heading": "2" } };
  expect(write("markdown", "Articles:: new **ones**", metadata, "roam-research")).toBe(
    "## Articles:: new **ones**",
  );
  // An attribute without a value must keep its heading as well.
  expect(write("markdown", "Articles::", metadata, "roam-research")).toBe("## Articles::");
});

it.each([
  ["markdown", "Look **here**\n\n```py\nif a:\n    b\n```\n\nand `x` **there**\n\n```\n# c\nd\n```\n\nBye"],
  [
    "enex",
    "<p>Look <strong>here</strong></p><pre>if a:\n    b</pre><p>and <code>x</code> <strong>there</strong></p><pre># c\nd</pre><p>Bye</p>",
  ],
])("sets lines of code apart that somebody has shared in a message: %s", (format, expected) => {
  // Strings are plain parts and objects are formatted ones. No line break stands between "there"
  // and the second `pre`, so the code has to be set apart by its entity.
  const entities = [
    "Look ",
    { type: "bold", text: "here" },
    "\n",
    { type: "pre", text: "if a:\n    b", language: "py" },
    "\nand ",
    { type: "code", text: "x" },
    " ",
    { type: "bold", text: "there" },
    { type: "pre", text: "# c\nd", language: "" },
    "\nBye",
  ];
  // The content must be exactly the joined parts. Here it contains "there# c", which the expected
  // output splits into a paragraph and a block of code.
  const content = entities.map((part) => (typeof part === "string" ? part : part.text)).join("");
  expect(write(format, content, { original: { text: entities } }, "telegram")).toBe(expected);
});

it.each([
  ["markdown", `In [[Kyoto|the city]], see ![sea.png](resources/${"ab".repeat(32)}.png)`],
  ["html", `In the city, see <img src="resources/${"ab".repeat(32)}.png" alt="sea.png">`],
  ["enex", `<p>In the city, see <en-media type="image/png" hash="${"ab".repeat(16)}"/></p>`],
  ["roam-json", `In [the city]([[Kyoto]]), see ![sea.png](resources/${"ab".repeat(32)}.png)`],
  ["csv", "In the city, see sea.png"],
])("writes in %s what a note links to and shows", (format, expected) => {
  const note = { asset_uri: "Kyoto", target_uid: "Kyoto.md" };
  // The name has 64 hexadecimal digits, as `storedNameIn` requires; a shorter one would not become
  // a link into "resources/". The Evernote case expects the first 32 of them as its hash.
  const picture = {
    asset_uri: "sea.png",
    resource_uri: `res://${"ab".repeat(32)}.png`,
    filename: "sea.png",
    mime_type: "image/png",
  };
  const metadata = {
    component_entities: [
      { entity_subtype: "markdown-note", entity_properties: note },
      { relationship: "embedded", entity_properties: picture },
    ],
  };
  const written = write(format, "In [[Kyoto|the city]], see ![[sea.png]]", metadata, "markdown");
  // Escaping with a function that changes nothing removes only the marks around the tags, so that
  // the expected strings can show plain tags.
  expect(escapeAroundTags(written, (text) => text)).toBe(expected);
});

// The content equals the file's name, so the text and the link to the attachment would both say
// "map.pdf". `readBlock` drops the text in that case, except for Evernote.
it("names an attachment once", () => {
  const file = {
    resource_uri: `res://${"ab".repeat(32)}.pdf`,
    filename: "map.pdf",
    mime_type: "application/pdf",
  };
  const attachment = {
    entity_type: "File",
    entity_properties: file,
    placement: "appended",
    source: "metadata",
  };
  const metadata = { entity: { type: "Attachment" }, component_entities: [attachment] };
  expect(write("markdown", "map.pdf", metadata, "mbox")).toBe(`[map.pdf](resources/${"ab".repeat(32)}.pdf)`);
});

it("marks code, quotations, callouts and headings in web pages", () => {
  // Without its tags the code has to be the very same text, which also shows that the line break
  // after `<pre>` belongs to the tag. HTML ignores a break in that place.
  expect(withoutTags(write("html", "a\n  b", tool("tool_result")))).toBe("a\n  b");
  // The patterns allow anything between tag and text, because the marks of the tags are still
  // there.
  expect(write("html", "a", tool("tool_result"))).toMatch(/<pre>\n.*a.*<\/pre>/s);
  expect(write("html", "a", { blockType: "blockquote" })).toMatch(/<blockquote>.*a.*<\/blockquote>/s);
  expect(write("html", "a", { blockType: "callout", title: "Mind" })).toMatch(/<strong>.*Mind.*<\/strong>/s);
  expect(write("html", "## Trips", {})).toMatch(/<h2>.*Trips.*<\/h2>/s);
});

/**
 * One line break within a paragraph, signs that look like emphasis, and an indented line after a
 * blank one.
 */
const ADDRESS = "Main St 5\n1010 *Vienna*\n\n      Austria";
/**
 * Two spaces at a line's end are a hard break in Markdown. "1010 *Vienna*" needs none, as its
 * paragraph ends there, but its asterisks are escaped because they were typed as text.
 */
const AS_TYPED = "Main St 5  \n1010 \\*Vienna\\*\n\nAustria";

// An undefined expectation means that the text counts as Markdown: the break stays soft and the
// asterisks stay emphasis. The mail that was HTML mixes both, with hard breaks but real emphasis.
it.each([
  ["a message", "imessage", {}, AS_TYPED],
  ["a plain mail", "mbox", { processed_data: { blockType: "email-body", contentType: "raw" } }, AS_TYPED],
  ["what somebody typed to an assistant", "chatgpt", { processed_data: { author_role: "user" } }, AS_TYPED],
  ["a question to Claude", "claude", { processed_data: { sender: "human" } }, AS_TYPED],
  ["a note of a folder", "filesystem", { processed_data: { parserDatasource: "markdown" } }, undefined],
  ["an answer of an assistant", "chatgpt", {}, undefined],
  [
    "a mail that was HTML",
    "outlook-pst",
    { processed_data: { blockType: "email-body", parserDatasource: "markdown" } },
    "Main St 5  \n1010 *Vienna*",
  ],
])("keeps the line ends that somebody meant: %s", (_what, source, metadata, expected) => {
  const written = write("markdown", ADDRESS, metadata, source);
  // Only the beginning is compared, since the expectation for the HTML mail stops before the last
  // paragraph.
  if (expected) expect(written.startsWith(expected)).toBe(true);
  else expect(written).toMatch(/^Main St 5\n1010 \*Vienna\*\n/);
});
