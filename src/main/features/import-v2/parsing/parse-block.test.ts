import { afterEach, describe, expect, it, vi } from "vitest";
import { kestruneBlockParser } from "./parse-block.ts";

// A stubbed NODE_ENV or a silenced console.warn would otherwise reach the tests that follow and
// switch the validation or its output off there.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

/**
 * The extra properties are spread last, so a test can also override a default, for example with
 * source: undefined.
 */
const image = (id: string, more: object = {}) => ({
  component_id: id,
  entity_type: "Image",
  source: "metadata",
  entity_properties: { resource_uri: `res://${id}.png`, sha256: id, filename: `${id}.png` },
  ...more,
});

const sourcesOf = ({ blocks }: ReturnType<typeof kestruneBlockParser>) =>
  blocks.filter(({ type }) => type === "media").map(({ attributes }) => attributes.src);

describe("the parsing of a block", () => {
  it("gives its text with blocks and marks", () => {
    expect(kestruneBlockParser("Hello **world**\r\n\r\n2. a\uFFFC", "chatgpt")).toMatchObject({
      text: "\uFFFCHello world\uFFFC\uFFFC\uFFFCa",
      blocks: [
        { type: "paragraph" },
        { type: "ordered_list", attributes: { order: 2 } },
        { type: "list_item", parents: ["ordered_list"], attributes: { markerType: "number", listOrder: 2 } },
        { type: "paragraph", parents: ["ordered_list", "list_item"] },
      ],
      marks: [{ type: "strong", range: "[7..12)" }],
    });
  });

  it("gives the same each time, and leaves the metadata as it was", () => {
    // One picture is placed inline and the other isn't, so the metadata is compared with its clone
    // after both have been worked into the tree.
    const metadata = { component_entities: [image("a"), image("b", { placement: "inline" })] };
    const before = structuredClone(metadata);
    const first = kestruneBlockParser("*x*", "markdown", metadata);
    expect(kestruneBlockParser("*x*", "markdown", metadata)).toEqual(first);
    expect(metadata).toEqual(before);
  });

  it("marks callouts", () => {
    const { blocks } = kestruneBlockParser("> [!warning] Careful\n> Hot", "markdown");
    expect(blocks).toMatchObject([
      { type: "callout", attributes: { title: "Careful", calloutType: "warning" } },
      { type: "paragraph", parents: ["callout"] },
    ]);
  });

  it.each([
    "List<String>, __init__ and C:\\_work",
    "why does <input type=text> not keep focus",
    "1) one\n  * two\n> *three* &amp; \\(x\\)",
  ])("shows what a person typed as it was typed: %j", (text) => {
    // Either this block type or the author role in the next test marks a text as typed. The empty
    // list of marks demands that there are none at all.
    const typed = { processed_data: { blockType: "user_text" } };
    expect(kestruneBlockParser(text, "chatgpt", typed)).toMatchObject({ text: `\uFFFC${text}`, marks: [] });
  });

  it("shows code that a person typed as code", () => {
    const typed = { processed_data: { author_role: "user" } };
    // The line ends around the fence disappear, since the marker of the fence already separates it
    // from the paragraph.
    expect(kestruneBlockParser("Why?\n```js\n<b>\n```", "chatgpt", typed)).toMatchObject({
      text: "\uFFFCWhy?\uFFFC<b>",
      blocks: [{ type: "paragraph" }, { type: "fence", attributes: { info: "js" } }],
    });
  });

  it("shows the thoughts and artifacts in older answers of Claude", () => {
    const artifact =
      '<antArtifact identifier="a" type="application/vnd.ant.react" title="T">\n<p>\n\n</antArtifact>';
    // The thought goes into an attribute and leaves just its marker in the text. The React type of
    // the artifact becomes the language tsx of the fence inside it, and the blank line at the end
    // of its code is cut off.
    expect(kestruneBlockParser(`<antThinking>Hm</antThinking>\n${artifact}`, "claude")).toMatchObject({
      text: "\uFFFC\uFFFC\uFFFC<p>",
      blocks: [
        { type: "thinking_block", attributes: { fullContent: "Hm" } },
        { type: "artifact", attributes: { artifactId: "a", title: "T" } },
        { type: "fence", parents: ["artifact"], attributes: { info: "tsx" } },
      ],
    });
  });

  it("shows a callout as it was written, with a title that is more than words", () => {
    const rawContent = "> [!tip] See [this](a.md)\n> - one\n> - ![](b.png)";
    const metadata = { blockType: "callout", rawContent };
    // The content passed here lacks "See" and the picture, so finding both proves that rawContent
    // was read instead.
    const { text, blocks, marks } = kestruneBlockParser("this\n\none", "markdown", metadata);
    expect(text).toBe("\uFFFC\uFFFCSee this\uFFFC\uFFFC\uFFFCone\uFFFC\uFFFC\uFFFC");
    // A title with a link can't be held in an attribute: it becomes text inside the callout, title
    // stays empty, and isTitled tells that there is one.
    expect(blocks[0]).toMatchObject({ type: "callout", attributes: { isTitled: true, title: "" } });
    expect(blocks.at(-1)).toMatchObject({ type: "media", attributes: { src: "b.png" } });
    expect(marks).toMatchObject([{ type: "link", attributes: { url: "a.md" } }]);
  });

  it("leads from the sign of a footnote to its block, and numbers that", () => {
    // The link is put together from the datastoreId and the target_uid, whose blank has to be
    // encoded as %20.
    const metadata = { datastoreId: 7, footnotes: [{ name: "a", target_uid: "n 1" }] };
    const { text, marks } = kestruneBlockParser("See[^a].", "chatgpt", metadata);
    expect(text).toBe("\uFFFCSeea.");
    expect(marks).toMatchObject([
      { type: "superscript" },
      { type: "link", attributes: { url: "kestrune://internal/7/block/n%201" } },
    ]);
    // Without a footnoteNumber in the metadata, the label is the name itself.
    expect(kestruneBlockParser("[^a]: *There*", "chatgpt")).toMatchObject({
      text: "\uFFFC\uFFFCThere",
      blocks: [{ type: "list_item", attributes: { label: "a" } }, { type: "paragraph" }],
    });
  });

  it("counts the footnotes that have names, which exports still write", () => {
    // The number is what readers see, while the footnote attribute keeps the name "rye". The sign
    // takes its number from the list of footnotes, the explanation from footnoteNumber, and both
    // have to agree.
    const metadata = { footnotes: [{ name: "rye", target_uid: "n", number: 2 }] };
    const { text, marks } = kestruneBlockParser("See[^rye].", "markdown", metadata);
    expect(text).toBe("\uFFFCSee2.");
    expect(marks).toMatchObject([{ type: "superscript", attributes: { footnote: "rye" } }, { type: "link" }]);
    expect(kestruneBlockParser("[^rye]: Grass", "markdown", { footnoteNumber: 2 })).toMatchObject({
      blocks: [{ type: "list_item", attributes: { label: "2", footnote: "rye" } }, { type: "paragraph" }],
    });
  });

  it("knows links and pictures by the names that are explained elsewhere", () => {
    // Only "r" is defined, so [z][q] gives no link, and the single mark belongs to "x".
    const metadata = { definitions: ['[r]: <a.png> "T"'] };
    const { blocks, marks } = kestruneBlockParser("[x][r] ![y][r] [z][q]", "claude", metadata);
    expect(marks).toMatchObject([{ type: "link", attributes: { url: "a.png", title: "T" } }]);
    expect(blocks[1]).toMatchObject({ type: "media", attributes: { src: "a.png", alt: "y" } });
  });

  it("shows the pictures in the HTML of notes, and leaves that of conversations alone", () => {
    const html = '<p align="center">\n  <a href="https://x.org"><img src="a.png" alt="Logo"></a>\n</p>';
    const media = { type: "media", attributes: { src: "a.png", alt: "Logo" } };
    expect(kestruneBlockParser(html, "markdown")).toMatchObject({
      blocks: [{ type: "paragraph" }, media],
      marks: [{ type: "link", attributes: { url: "https://x.org" } }],
    });
    // HTML within a line works as well: the tag gives way to one marker, and the words on both
    // sides stay.
    expect(kestruneBlockParser("a <img src='a.png'> b", "markdown").text).toBe("\uFFFCa \uFFFC b");
    for (const chat of ["chatgpt", "claude", "codex-local"])
      expect(kestruneBlockParser("Why <img src='a.png'>?", chat).text).toBe("\uFFFCWhy <img src='a.png'>?");
  });

  it("marks formulas", () => {
    // Underscores and asterisks inside the formula cause no emphasis. Its delimiters stay in the
    // text and belong to the range: "So " ends at 3, and the 13 characters of the formula reach
    // from 4 to 16.
    expect(kestruneBlockParser("So \\( a_1*b*c \\).", "chatgpt")).toMatchObject({
      text: "\uFFFCSo \\( a_1*b*c \\).",
      marks: [{ type: "formula", range: "[4..17)" }],
    });
  });

  it("leaves the text of messages from the phone as it is", () => {
    // Messages keep even their \r\n, as their text skips prepareBlockText. A PDF has its line ends
    // unified, but its asterisks aren't read as markup either.
    expect(kestruneBlockParser("a\r\n*b*", "imessage").text).toBe("\uFFFCa\r\n*b*");
    expect(kestruneBlockParser("a\r\n*b*", "pdf").text).toBe("\uFFFCa\n*b*");
  });

  it("shows the media that only the metadata knows, at their places", () => {
    // Positions count the blocks of the text itself: 0 comes before the first paragraph, 2 before
    // the third, and 9 lies past the end and lands behind the last. Media without a place follow
    // in the order of the list. Entities from the content, inline ones without a source and a
    // Document add nothing.
    const entities = [
      image("appended"),
      image("third", { placement: "inline", position_in_content: 2 }),
      image("first", { placement: "inline", position_in_content: 0 }),
      image("far", { placement: "inline", position_in_content: 9 }),
      image("in the text", { source: "content" }),
      image("also in the text", { source: undefined, placement: "inline" }),
      image("attached", { source: undefined, relationship: "media_attachment" }),
      image("no picture", { entity_type: "Document" }),
    ];
    // Skips the validation, which would warn that the picture with the source "content" isn't in
    // the tree.
    vi.stubEnv("NODE_ENV", "production");
    const parsed = kestruneBlockParser("one\n\ntwo\n\nthree", "markdown", { component_entities: entities });
    expect(parsed.blocks.map(({ type, attributes }) => attributes.sha256 ?? type)).toEqual([
      "first",
      "paragraph",
      "paragraph",
      "third",
      "paragraph",
      "far",
      "appended",
      "attached",
    ]);
    expect(sourcesOf(parsed)[0]).toBe("res://first.png");
  });

  it("tells developers of media that the text should hold", () => {
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    const metadata = { component_entities: [image("a", { source: "content" })] };
    kestruneBlockParser("text", "markdown", metadata);
    expect(warn.mock.calls).toEqual([
      [
        '[ast-augmenter-validator] source protocol: Image entity "a" has source: "content" but no matching AST node was found. The parser may have missed it.',
      ],
    ]);
    // In production the second call stays silent, so the count of warnings is still one.
    vi.stubEnv("NODE_ENV", "production");
    kestruneBlockParser("text", "markdown", metadata);
    expect(warn).toHaveBeenCalledOnce();
  });
});
