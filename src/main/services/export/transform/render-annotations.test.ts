import { expect, it } from "vitest";
import type { ExportOptions } from "../../../../../shared/exports/export-options.ts";
import { createDefaultTransformerRegistry } from "./create-default-transformer-registry.ts";
import { findTargetBeside, type LinkTarget, type WrittenLink } from "./link-target.ts";
import { escapeAroundTags } from "./marked-tags.ts";
import { renderAnnotatedText } from "./render-annotations.ts";
import { createTransformContextFactory } from "./transform-context-factory.ts";

interface Case {
  readonly format?: string;
  readonly text: string;
  /**
   * A string reaches the renderer unchanged, so a case can hand over JSON that doesn't parse or
   * isn't a list. An array is serialised first.
   */
  readonly marks?: readonly object[] | string;
  readonly blocks?: readonly object[] | string;
  readonly options?: ExportOptions;
}

const toJson = (list: readonly object[] | string) => (typeof list === "string" ? list : JSON.stringify(list));

/**
 * Renders one case, by default as Markdown without annotations. A list that is left out becomes
 * "[]", so a case has to break a list on purpose to reach the fallback.
 */
function render({ format = "markdown", text, marks = [], blocks = [], options = {} }: Case) {
  const registry = createDefaultTransformerRegistry([format]);
  // Copies the paragraph rule of the same format and replaces its names and its transform. A
  // record of type "broken" therefore finds a rule and fails inside it, unlike "sparkle" below,
  // for which no rule is found.
  registry.register({
    ...registry.getRule("-kestrune-paragraph", format)!,
    id: "broken",
    annotationType: "-kestrune-broken",
    transform() {
      throw new Error("Nobody knows");
    },
  });
  const parts = { targetFormat: format, sourceFormat: "roam", options, config: {}, datastoreId: "7" };
  // Targets that are no documents pass as findTargetBeside gives them. A document with "gone" in
  // its title comes back undefined, which lets a case show what is written for a link without a
  // target.
  const findTarget = (written: WrittenLink): LinkTarget | undefined => {
    const target = findTargetBeside(written, format);
    return target?.kind === "document" && target.title.includes("gone") ? undefined : target;
  };
  // annotationsText stays empty, so the renderer reads content in its place. That is why the text
  // of a case may carry block markers itself.
  return renderAnnotatedText({
    content: text,
    annotationsText: "",
    registry,
    annotationsBlocks: toJson(blocks),
    annotationsMarks: toJson(marks),
    context: createTransformContextFactory({ ...parts, findTarget }).createMinimal(),
  });
}

/**
 * Offsets count from 0 and the end is left out: 2 to 5 in "a big blue sky" is "big".
 */
const mark = (type: string, start: number, end: number, attributes = {}) => ({
  type,
  start,
  end,
  attributes,
});

it("nests annotations that know their places, and leaves out what crosses another one", () => {
  const text = "a big blue sky";
  // Strong covers "big blue" and holds italic, which covers "big". Delete begins inside strong at
  // 6 but ends behind it at 14, so the two can't nest and delete is dropped. The last record has
  // no offsets at all. Neither omission leaves a note or counts as a loss.
  const marks = [mark("italic", 2, 5), mark("strong", 2, 10), mark("delete", 6, 14), { type: "strong" }];
  expect(render({ text, marks })).toMatchObject({
    output: "a ***big* blue** sky",
    ruleId: "composite",
    lossinessLevel: "LOSSLESS",
    notes: [],
  });
  // A range without numbers gives the mark no place, so the text comes out as if it had no marks:
  // the star stays bare in Markdown, while ENEX still needs its ampersand escaped.
  const placeless = [{ type: "strong", range: "(a..b)" }];
  expect(render({ text: "1 *", marks: placeless })).toMatchObject({ output: "1 *", ruleId: "passthrough" });
  expect(render({ format: "enex", text: "a & b", marks: placeless }).output).toBe("a &amp; b");
});

it("keeps the text of what it has no rule for", () => {
  // The mark covers the "a", which is written bare. Unlike a mark without a place, a type without
  // a rule costs a little of the score and leaves a note that names both the format and the type.
  const unknown = render({ text: "abc", marks: [mark("sparkle", 0, 1)] });
  expect(unknown).toMatchObject({
    output: "abc",
    ruleId: "fallback",
    lossinessScore: 0.1,
    reversibility: "HIGH",
    notes: [
      {
        code: "ANNOTATION_RULE_MISSING",
        message: "No Markdown transform rule found for sparkle; text was preserved.",
      },
    ],
  });
});

const paragraph = { type: "paragraph", parents: [], selfClosing: false, attributes: {} };

// The first two rows fail while the lists are read, before a rule is looked up. The other two get
// past that and throw during rendering, so their message ends with the text of the error. The last
// text has a marker, which must be gone from the fallback as well.
it.each<[string, Case, string]>([
  ["blocks that are no JSON", { text: "a & b", blocks: "{", marks: [] }, "ANNOTATION_BLOCKS_PARSE_FAILED"],
  ["marks that are no list", { text: "a & b", marks: "{}" }, "ANNOTATION_MARKS_PARSE_FAILED"],
  ["a failing rule", { text: "a & b", marks: [mark("broken", 0, 1)] }, "annotation text. Nobody knows"],
  [
    "a malformed range",
    { text: "\uFFFCa & b", blocks: [paragraph], marks: [{ type: "strong", range: "[1..x)" }] },
    "annotation text. Malformed range [1..x)",
  ],
])("gives the mere text for %s", (_case, input, problem) => {
  // Both formats run because the fallback escapes for ENEX alone: "a & b" stays as it is in
  // Markdown and becomes "a &amp; b" in ENEX.
  for (const format of ["markdown", "enex"]) {
    const { notes, ...result } = render({ ...input, format });
    expect(result).toMatchObject({
      output: format === "enex" ? "a &amp; b" : "a & b",
      ruleId: "annotation-text-fallback",
      lossinessLevel: "MINIMAL",
      lossinessScore: 0.1,
    });
    // Searched as JSON, since the problem is the code of a note in some rows and a piece of its
    // message in others.
    expect(JSON.stringify(notes)).toContain(problem);
  }
});

// The first text lacks the name, which then has to come from the key of the block. The second
// already starts with "Status::" and must not get it twice.
it.each([
  ["\uFFFCdone", "Status:: done"],
  ["\uFFFCStatus:: ", "Status::"],
])("keeps the name of an attribute", (text, output) => {
  const blocks = [{ type: "roam_attribute", parents: [], selfClosing: true, attributes: { key: "Status" } }];
  expect(render({ text, blocks }).output.trim()).toBe(output);
});

it("leaves the name of an attribute out of the link that is its value", () => {
  const blocks = [{ type: "roam_attribute", parents: [], selfClosing: true, attributes: { key: "By" } }];
  const marks = [{ type: "link", range: "[0..4)", attributes: { url: "kestrune://internal/3/root/ann" } }];
  expect(render({ text: "\uFFFCAnn", blocks, marks }).output).toBe("By:: [Ann](./ann.md)");
});

it("numbers the items of a list whose source calls them bullets", () => {
  // The type of the list decides, not the markerType of its items, and counting goes on from
  // start: 9 for "a", then 10 for "b".
  const list = { type: "ordered_list", parents: [], selfClosing: false, attributes: { start: 9 } };
  const item = { type: "list_item", parents: ["ordered_list"], selfClosing: false };
  // Three records for three markers: the list, then its two items.
  const blocks = [list, ...[1, 2].map(() => ({ ...item, attributes: { markerType: "bullet" } }))];
  expect(render({ text: "\uFFFC\uFFFCa\uFFFCb", blocks }).output).toBe("9. a\n10. b");
});

it("puts an inner list into the item beside which its source has it", () => {
  const list = (parents: string[]) => ({ type: "bullet_list", parents, selfClosing: false, attributes: {} });
  // An item differs from a list in its type alone, so both helpers take the same path of parents.
  const item = (parents: string[]) => ({ ...list(parents), type: "list_item" });
  const outer = ["bullet_list"];
  const inner = [...outer, "bullet_list"];
  // The second list has the same parents as item "a", so its source puts it beside that item and
  // not into it. The output indents "b" and "c" under "a" all the same, and "d" returns to the
  // outer list because its path is shorter. Six records match the six markers of the text.
  const blocks = [list([]), item(outer), list(outer), item(inner), item(inner), item(outer)];
  const text = "\uFFFC\uFFFCa\uFFFC\uFFFCb\uFFFCc\uFFFCd";
  expect(render({ text, blocks }).output).toBe("- a\n  - b\n  - c\n- d");
});

it("puts items that stand alone in a cell into a list, or readers refuse the note", () => {
  const cell = { type: "table_cell", parents: [], selfClosing: false, attributes: {} };
  // The cell is the direct parent of the item, with no list between them, so the <ul> in the
  // output has to come from the renderer.
  const item = { type: "list_item", parents: ["table_cell"], selfClosing: false, attributes: {} };
  const { output } = render({ format: "enex", text: "\uFFFC\uFFFCa", blocks: [cell, item] });
  expect(output).toBe("<td><ul><li>a</li></ul></td>");
});

it.each([
  ["markdown", "Encrypted text (hint: a\\_): `RU5D`"],
  ["html", "Encrypted text (hint: a_): RU5D"],
])("keeps what only its owner can decrypt: %s", (targetFormat, expected) => {
  const parts = { targetFormat, options: {}, config: {}, datastoreId: "7" };
  // The record holds the hint but not the encrypted text, which stands in content between the
  // en-crypt tags. The line break inside "RU5\nD" is dropped, and the underscore of the hint is
  // escaped in Markdown alone.
  const blocks = [{ type: "evernote_crypt", parents: [], selfClosing: false, attributes: { hint: "a_" } }];
  const { output } = renderAnnotatedText({
    content: '<en-crypt hint="a_">RU5\nD</en-crypt>',
    annotationsText: "\uFFFC",
    annotationsBlocks: JSON.stringify(blocks),
    registry: createDefaultTransformerRegistry([targetFormat]),
    context: createTransformContextFactory(parts).createMinimal(),
  });
  expect(output).toBe(expected);
});

it("keeps the lines of a message as they were typed", () => {
  const parts = { targetFormat: "markdown", options: {}, config: {}, datastoreId: "7" };
  const metadata = JSON.stringify({ processed_data: { author_role: "user" } });
  // A context for one block carries its metadata, here the role of the author, which createMinimal
  // has no parameter for.
  const context = createTransformContextFactory(parts).createForBlock({
    _id: 1,
    source_uid: "uid",
    tree_depth: 1,
    metadata,
  });
  const { output } = renderAnnotatedText({
    content: "",
    annotationsText: "\uFFFCone\n2. *two*",
    annotationsBlocks: JSON.stringify([paragraph]),
    registry: createDefaultTransformerRegistry(["markdown"]),
    context,
  });
  // Two spaces before the line break make it a hard one in Markdown. The backslashes stop "2."
  // from opening a list and the stars from setting "two" in italics.
  expect(output).toBe("one  \n2\\. \\*two\\*");
});

// The marked text is the same in the three rows, with a bare line break. Content alone tells
// whether that break was hard, written as two spaces or <br>, or soft, so the renderer has to
// consult it even though annotationsText is there.
it.each([
  ["Roses  \nare red", "Roses  \nare red"],
  ["Roses<br>are red", "Roses  \nare red"],
  ["Roses\nare red", "Roses\nare red"],
])("keeps the breaks between the lines of an answer: %j", (content, expected) => {
  const parts = {
    targetFormat: "markdown",
    sourceFormat: "chatgpt",
    options: {},
    config: {},
    datastoreId: "7",
  };
  const { output } = renderAnnotatedText({
    content,
    annotationsText: "\uFFFCRoses\nare red",
    annotationsBlocks: JSON.stringify([paragraph]),
    registry: createDefaultTransformerRegistry(["markdown"]),
    context: createTransformContextFactory(parts).createMinimal(),
  });
  expect(output).toBe(expected);
});

// "3." is a list marker in Markdown too and is written as it is. "(a)" isn't one, so it becomes
// text behind a dash. The bullet sign says no more than the dash does and is replaced by it.
it.each([
  ["3.", "3. Rent"],
  ["(a)", "- (a) Rent"],
  ["•", "- Rent"],
])("puts %s before the text of a PDF, which its layout told", (listMarker, expected) => {
  const parts = { targetFormat: "markdown", options: {}, config: {}, datastoreId: "7" };
  // The marker is found in the metadata alone; neither content nor the annotated text has it.
  const metadata = JSON.stringify({ original: { kind: "list_item", listMarker } });
  const block = { _id: 1, source_uid: "uid", tree_depth: 1, metadata };
  const { output } = renderAnnotatedText({
    content: "Rent",
    annotationsText: "\uFFFCRent",
    annotationsBlocks: JSON.stringify([paragraph]),
    registry: createDefaultTransformerRegistry(["markdown"]),
    context: createTransformContextFactory(parts).createForBlock(block),
  });
  expect(output).toBe(expected);
});

/**
 * Sixty-four characters, "ab" 32 times, as the name of a stored file. The first row below expects
 * it under resources/ with its extension kept.
 */
const STORED = "ab".repeat(32);
const noHtml = { markdownHtmlPassthrough: false };

// Columns are format, block type, text, attributes, output and a piece of the notes. Some rows
// need a second look. Depth indents by two spaces, so depth 2 gives "    1. x". The label "3)"
// serves as a Markdown marker, but "2.2" doesn't and follows a dash. With listOrder 0 the label
// "iv" gets a colon, and CSV writes it as "[^iv]:". A link to a page that isn't found becomes
// "[[Gone]]" in Markdown, unless its title has brackets of its own, as "gone[1]" does; then the
// text stands alone, with a note.
it.each<[string, string, string, object, string, string?]>([
  ["markdown", "media", "", { src: `res://${STORED}.png`, alt: "" }, `![](resources/${STORED}.png)`],
  ["markdown", "media", "x", { src: "a b.mp4", type: "video" }, "[x](<a b.mp4>)"],
  ["markdown", "media", "", { src: "a.pdf", type: "file", filename: "My plan.pdf" }, "[My plan.pdf](a.pdf)"],
  ["markdown", "media", "", { src: " " }, "[Media unavailable]", "MEDIA_WITHOUT_URI"],
  ["markdown", "media", "", { filename: "a.pdf" }, "[Media unavailable: a.pdf]", "MEDIA_WITHOUT_URI"],
  ["markdown", "media", "", { alt: "cat" }, "[Media unavailable: cat]", "MEDIA_WITHOUT_URI"],
  ["markdown", "html_block", "<b>x</b>", {}, "x", "HTML passthrough disabled — HTML block tags stripped"],
  ["markdown", "html_block", "<hr>", {}, "", "HTML passthrough disabled — HTML block stripped entirely"],
  ["markdown", "list_item", "x\n\n", { markerType: "number", depth: 2 }, "    1. x"],
  ["markdown", "list_item", "x", { markerType: "number", depth: 0, listOrder: 0, label: "iv" }, "- iv: x"],
  ["html", "list_item", "x", { markerType: "number", depth: 0, listOrder: 0, label: "iv" }, "iv: x"],
  ["csv", "list_item", "x", { markerType: "number", depth: 0, listOrder: 0, label: "iv" }, "[^iv]: x"],
  ["markdown", "list_item", "x", { markerType: "number", depth: 0, listOrder: 3, label: "3)" }, "3) x"],
  ["markdown", "list_item", "x", { markerType: "number", depth: 1, listOrder: 2, label: "2.2" }, "  - 2.2 x"],
  ["html", "list_item", "x", { markerType: "number", depth: 1, listOrder: 2, label: "2.2" }, "2.2 x"],
  ["enex", "list_item", "x", { markerType: "number", listOrder: 2, label: "2.2" }, "<li>2.2 x</li>"],
  [
    "markdown",
    "roam_component",
    "x",
    { componentType: "query" },
    "",
    "Roam query stripped — cannot execute in Markdown",
  ],
  [
    "enex",
    "roam_component",
    "x",
    { componentType: "query" },
    "",
    "Roam query stripped — cannot execute in ENML",
  ],
  [
    "markdown",
    "roam_component",
    "",
    { componentType: "embed" },
    "[Embedded: content]",
    "embedding behavior lost",
  ],
  ["markdown", "roam_component", "x", { componentType: "kanban" }, "x", "Roam component 'kanban' stripped"],
  ["markdown", "entity_reference", "Rome", { entityId: "https://x.org" }, "[Rome](https://x.org)"],
  ["markdown", "entity_reference", "Rome", {}, "Rome", "Entity 'Rome' unresolved — rendered as text"],
  ["markdown", "link", "My Page", { url: "kestrune://internal/1/root/my-page" }, "[My Page](./my-page.md)"],
  ["markdown", "link", "x", { url: "kestrune://internal/1/block/uid" }, "x", "written as text"],
  ["markdown", "link", "Gone", { url: "kestrune://internal/1/root/gone" }, "[[Gone]]"],
  ["markdown", "link", "*Gone*", { url: "kestrune://internal/1/root/*gone*" }, "[[*Gone*]]"],
  ["markdown", "link", "x", { url: "kestrune://internal/1/root/gone[1]" }, "x", "written as text"],
  ["markdown", "link", "x", { url: "evernote:///view/1/s1/a/a/" }, "[x](evernote:///view/1/s1/a/a/)"],
  ["markdown", "footnote", "x", { id: "1" }, "[^1]"],
  ["markdown", "paragraph", "[x]: http://y.org", {}, "\\[x]: http://y.org"],
  ["markdown", "list_item", "http://y.org", { footnote: "x", depth: 0 }, "[^x]: http://y.org"],
  [
    "html",
    "media",
    "",
    { src: 'data:audio/mp3;a="b"', type: "audio" },
    '<audio src="data:audio/mp3;a=&quot;b&quot;" controls>media</audio>',
  ],
  ["html", "media", "", { filename: "a.pdf" }, "[a.pdf]"],
  ["html", "media", "", { src: "javascript:x", type: "file", filename: "a<b" }, "a<b"],
  [
    "html",
    "transclusion",
    "",
    { target: "javascript:x" },
    "javascript:x",
    "Unresolved transclusion to 'javascript:x'",
  ],
  ["html", "strong", "x", {}, "<strong>x</strong>"],
  ["html", "table_cell", "x", { colSpan: 2 }, '<td colspan="2">x</td>'],
  ["html", "styled_span", "x", {}, "x", "Annotation -kestrune-styled_span stripped for html"],
  ["html", "link", "a", { url: "https://a.org/?a=1&b=2" }, '<a href="https://a.org/?a=1&amp;b=2">a</a>'],
  ["html", "link", "My Page", { url: "kestrune://internal/1/root/gone" }, "My Page"],
  [
    "html",
    "link",
    "My Page",
    { url: "kestrune://internal/1/root/my-page" },
    '<a href="./my-page.html">My Page</a>',
  ],
  ["enex", "link", "My Page", { url: "kestrune://internal/1/root/my-page" }, "My Page"],
  ["roam-json", "link", "it", { url: "kestrune://internal/1/root/my-page" }, "[it]([[my-page]])"],
  ["enex", "link", "a<b", { url: "javascript:x" }, '<a href="#">a&lt;b</a>'],
  ["roam-json", "transclusion", "", { uid: "u1", transclusionType: "embed" }, "{{[[embed]]: ((u1))}}"],
  [
    "roam-json",
    "transclusion",
    "",
    { target: "Home" },
    "[[Home]]",
    "rendered as page reference; embedding lost",
  ],
  ["roam-json", "roam_tag", "", { tag: "#x y", format: "page-ref" }, "[[x y]]"],
  ["roam-json", "roam_tag", "", { tag: "x y", linked: true }, "#[[x y]]"],
])("writes as %s: %s %s", (format, type, text, attributes, output, note = "[]") => {
  // The type under test is the single block at the top level, even where it names a mark such as
  // strong or link, so one marker before the text is enough.
  const blocks = [{ type, parents: [], selfClosing: false, attributes }];
  // HTML passthrough is off for the whole table. The html_block rows depend on it: "<b>x</b>"
  // shrinks to "x", and "<hr>" to nothing.
  const result = render({ format, text: `\uFFFC${text}`, blocks, options: noHtml });
  // The function given here returns its text unchanged, so this step adds no escapes to what the
  // table expects.
  expect(escapeAroundTags(result.output, (shown) => shown)).toBe(output);
  // An empty list of notes is "[]" as JSON. That is the default of the last column, so a row
  // without a note expects that there is none.
  expect(JSON.stringify(result.notes)).toContain(note);
});
