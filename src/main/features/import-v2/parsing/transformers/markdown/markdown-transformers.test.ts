/*
 * Checks the markdown transformers one at a time, without a registry. A table pairs a transformer
 * and a node with the exact attributes expected, and a single parameterised test runs through it.
 * Two more tests cover what the table can't show: how the list classes divide one node type, and
 * how the numbers shown for citations differ between the stored form and the view for the UI.
 */
import { describe, expect, it } from "vitest";
import type { SyntaxNode } from "../../syntax-node.ts";
import type { TransformableAnnotation } from "../../transformable-annotation.ts";
import { Callout_Block } from "./callout-block.ts";
import { CitationMarker_Mark } from "./citation-marker-mark.ts";
import { Date_Mark } from "./date-mark.ts";
import { EntityReference_Mark } from "./entity-reference-mark.ts";
import { BulletList_Block, ListItem_Block, OrderedList_Block } from "./list-blocks.ts";
import { Audio_Object, File_Object, Image_Object, Video_Object } from "./media-objects.ts";
import { Table_Block } from "./table-blocks.ts";
import { Blockquote_Block, Fence_Block, Heading_Block } from "./text-blocks.ts";
import { InlineCode_Mark, Link_Mark } from "./text-marks.ts";

/**
 * The node type is widened with a record so that rows can hold fields that SyntaxNode itself
 * doesn't declare.
 */
type Case = [
  transformer: TransformableAnnotation,
  node: SyntaxNode & Record<string, unknown>,
  attributes: object,
];

/**
 * Many rows pin down a fallback rather than the plain case: an empty cite vanishes, a null lang
 * gives way to meta, a string start gives order 1, and a confidence of 0 is dropped while an index
 * of 0 stays. Fields that a transformer doesn't read, such as size_bytes on an image or width on
 * audio, must not show up in the result.
 */
const cases: Case[] = [
  [Heading_Block, { type: "heading", depth: 3 }, { level: 3 }],
  [Heading_Block, { type: "heading" }, { level: 1 }],
  [Blockquote_Block, { type: "blockquote", data: { cite: "" } }, {}],
  [Fence_Block, { type: "code", lang: null, meta: "m" }, { info: "m" }],
  [Fence_Block, { type: "code" }, { info: "" }],
  [OrderedList_Block, { type: "list", ordered: true, start: 5 }, { isLoose: false, level: 0, order: 5 }],
  [OrderedList_Block, { type: "list", ordered: true, start: "5" }, { isLoose: false, level: 0, order: 1 }],
  [BulletList_Block, { type: "list", ordered: false, spread: true }, { isLoose: true, level: 0 }],
  [
    ListItem_Block,
    { type: "listItem", checked: false, ordered: true },
    { depth: 0, listOrder: 0, markerType: "checkbox", isChecked: false },
  ],
  [
    ListItem_Block,
    { type: "list_item", checked: null, ordered: true, listOrder: 3 },
    { depth: 0, listOrder: 3, markerType: "number" },
  ],
  [Table_Block, { type: "table" }, { align: [] }],
  [InlineCode_Mark, { type: "inlineCode", value: "x" }, { value: "x" }],
  [Link_Mark, { type: "link", title: null }, { url: "" }],
  [
    Callout_Block,
    { type: "obsidianCallout" },
    { title: "", icon: "note", fold: "none", calloutType: "note" },
  ],
  [
    Date_Mark,
    { type: "date", dateString: "d", data: { platform: { isReference: true, rawSyntax: "[[d]]" } } },
    { dateString: "d", format: "unknown", parsed: null, isReference: true, originalSyntax: "[[d]]" },
  ],
  [
    Image_Object,
    {
      type: "image",
      src: "s",
      alt: "a",
      data: { width: 4, sha256: "f", size_bytes: 9, attachmentIdentifier: "" },
    },
    { src: "", mediaType: "image", alt: "a", width: 4, sha256: "f" },
  ],
  [Video_Object, { type: "video", src: "s", duration: 2 }, { src: "s", mediaType: "video", duration: 2 }],
  [Audio_Object, { type: "audio", url: "u", width: 4 }, { src: "u", mediaType: "audio" }],
  [
    File_Object,
    { type: "file", url: "u", data: { attachmentIdentifier: "i" } },
    { src: "u", mediaType: "document", attachmentIdentifier: "i" },
  ],
  [
    EntityReference_Mark,
    { type: "entityReference", name: "n", index: 0, confidence: 0, data: { platform: { entityId: "e" } } },
    { category: "", name: "n", index: 0, platform: "unknown", entityId: "e" },
  ],
  [
    CitationMarker_Mark,
    {
      type: "citationMarker",
      citations: [{ searchIndex: 0 }, { searchIndex: 2, citationIndex: 5, other: 1 }],
      data: { datasource: "chatgpt" },
    },
    {
      citations: [
        { searchIndex: 0, citationIndex: 0 },
        { searchIndex: 2, citationIndex: 5 },
      ],
      platform: "chatgpt",
      displayText: "[1, 6]",
      citationCount: 2,
    },
  ],
];

describe("markdown transformers", () => {
  // The node must be accepted before its attributes are compared, so a row also fails if accepts
  // no longer matches its type.
  it.each(cases)("%o reads %j", (transformer, node, attributes) => {
    expect(transformer.canTransform!(node)).toBe(true);
    // toStrictEqual tells a member that is undefined from one that is missing. The rows therefore
    // also prove that undefined attributes are left out of the annotation; toEqual would let them
    // pass.
    expect(transformer.fromASTNode!(node, 1, 2)?.attributes).toStrictEqual(attributes);
  });

  // A list without an ordered flag must be taken by the bullet class and refused by the ordered
  // one.
  it("shares lists between two classes", () => {
    expect(BulletList_Block.canTransform({ type: "list" })).toBe(true);
    expect(OrderedList_Block.canTransform({ type: "list" })).toBe(false);
  });

  // The same kind of citations give "[1, 6]" in the table above, where citationIndex 5 counts as 5
  // + 1. Here the second number comes from searchIndex, 2 + 1, so the text is "[1, 3]".
  it("numbers citations by search result where a parsed block is viewed", () => {
    const node = {
      type: "citationMarker",
      citations: [{ searchIndex: 0 }, { searchIndex: 2, citationIndex: 5 }],
    };
    expect(CitationMarker_Mark.extractForUI?.(node)?.value).toBe("[1, 3]");
  });
});
