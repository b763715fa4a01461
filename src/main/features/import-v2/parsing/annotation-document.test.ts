/*
 * Tests how AnnotationDocument turns a block's content and records into the stored text, blocks
 * and marks. A small document class with a schema of its own stands in for a data source.
 * serialize puts a parse token on each marker of the content and adds the given records; readBack
 * then cuts the stored text at its markers and resolves the mark ranges, so that the cases can
 * state readable text instead of offsets.
 */
import { describe, expect, it } from "vitest";
import { AnnotationDocument } from "./annotation-document.ts";
import type { AnnotationRecord } from "./annotation-record.ts";
import { blockAnnotation, inlineAnnotation, objectAnnotation } from "./define-annotation.ts";
import { parseToken } from "./parse-token.ts";
import { Blockquote_Block, Fence_Block, Paragraph_Block } from "./transformers/markdown/text-blocks.ts";
import { Strong_Mark } from "./transformers/markdown/text-marks.ts";

const M = "\uFFFC";

class Transclusion_Object extends objectAnnotation({ type: "transclusion", accepts: "reference" }) {}
class CitationMarker_Mark extends inlineAnnotation({ type: "citation_marker", accepts: "marker" }) {}
/**
 * Has the same type as CitationMarker_Mark on purpose. That class stands earlier in the schema and
 * so takes the records, which is why the case below expects a mark and not a block.
 */
class Knowledge_Block extends blockAnnotation({ type: "citation_marker", accepts: "knowledge" }) {}

class TestSource extends AnnotationDocument {
  static override readonly schema = [
    Paragraph_Block,
    Blockquote_Block,
    Fence_Block,
    Strong_Mark,
    Transclusion_Object,
    CitationMarker_Mark,
    Knowledge_Block,
  ];
}

/** Records over a content whose every marker has its parse token. */
function serialize(content: string, ...records: [type: string, start: number, end: number][]) {
  // The tokens come before the records, and ids follow the position in this list. With one marker
  // the token is a0 and the first record a1.
  const tokens = [...content.matchAll(/\uFFFC/g)].map(({ index }) => parseToken(index, "any_open"));
  return new TestSource({ content, annotations: [...tokens, ...records.map(record)] }).serialize();
}

function record([type, start, end]: [type: string, start: number, end: number]): AnnotationRecord {
  // The prefix has to match the vendor prefix of the classes, or the schema lookup would miss
  // them.
  return { type: `-kestrune-${type}`, start, end, attributes: {} };
}

/** The stored text with each block as "parents>type: text behind its marker", and the text of each mark. */
function readBack({ text, blocks, marks }: ReturnType<typeof serialize>) {
  // What stands before the first marker belongs to no block; after that, each marker must have
  // exactly one block, in the same order.
  const [before, ...texts] = text.split(M);
  expect(texts).toHaveLength(blocks.length);
  return {
    before,
    blocks: blocks.map(({ type, parents }, index) => `${[...parents, type].join(">")}: ${texts[index]}`),
    marks: marks.map(({ type, range }) => {
      // Ranges are stored as half-open strings: "[1..3)" covers the characters 1 and 2 of the
      // stored text.
      const [, start, end] = /^\[(\d+)\.\.(\d+)\)$/.exec(range)!;
      return `${type}: ${text.slice(Number(start), Number(end))}`;
    }),
  };
}

describe("the stored form of a document", () => {
  it("has one marker per block in place of the parse tokens", () => {
    // Offsets count the marker, so "Hi" behind it is 1..3 and the paragraph 0..3.
    expect(serialize(`${M}Hi`, ["strong", 1, 3], ["paragraph", 0, 3])).toEqual({
      text: `${M}Hi`,
      blocks: [{ id: "a2", type: "paragraph", parents: [], selfClosing: false, attributes: {} }],
      marks: [{ id: "a1", type: "strong", range: "[1..3)", attributes: {} }],
    });
  });

  // The offsets given are those of the content; the expected texts come from the stored form,
  // where markers may have gone or been added. In the first case marker 1 has a token but no block
  // starts there, so three of four markers remain. In the second, the text behind the inner
  // paragraph gets a "text" block of its own. A transclusion gets a marker though its content had
  // none.
  it.each([
    {
      name: "nested blocks, and markers without a block",
      stored: serialize(
        `${M}${M}${M}ab${M}cd`,
        ["paragraph", 2, 5],
        ["strong", 7, 8],
        ["paragraph", 5, 8],
        ["blockquote", 0, 8],
      ),
      blocks: ["blockquote: ", "blockquote>paragraph: ab", "blockquote>paragraph: cd"],
      marks: ["strong: d"],
    },
    {
      name: "text that goes on behind an inner block",
      stored: serialize(`${M}a${M}b\n${M}c d`, ["paragraph", 2, 4], ["strong", 8, 9], ["blockquote", 0, 9]),
      blocks: ["blockquote: a", "blockquote>paragraph: b", "blockquote>text: \nc d"],
      marks: ["strong: d"],
    },
    {
      name: "text before the first block",
      stored: serialize(`${M}a b${M}c`, ["strong", 3, 4], ["paragraph", 4, 6]),
      blocks: ["text: a b", "paragraph: c"],
      marks: ["strong: b"],
    },
    {
      name: "objects that cover text, inside marks and around them",
      stored: serialize(
        `${M}a bc d`,
        ["strong", 4, 5],
        ["transclusion", 3, 5],
        ["strong", 3, 7],
        ["paragraph", 0, 7],
      ),
      blocks: ["paragraph: a ", "paragraph>transclusion: bc d"],
      marks: [`strong: ${M}bc d`, "strong: c"],
    },
    {
      name: "the same range, with a paragraph inside any other block",
      stored: serialize(`${M}a`, ["blockquote", 0, 2], ["paragraph", 0, 2]),
      blocks: ["blockquote: ", "blockquote>paragraph: a"],
      marks: [],
    },
    {
      name: "types that the schema lacks, and one that it has twice",
      stored: serialize(`${M}ab`, ["sparkle", 1, 2], ["citation_marker", 2, 3], ["list_item", 0, 3]),
      blocks: ["list_item: ab"],
      marks: ["sparkle: a", "citation_marker: b"],
    },
  ])("reads back $name", ({ stored, blocks, marks }) => {
    expect(readBack(stored)).toEqual({ before: "", blocks, marks });
  });

  it("never takes a marker character of the text for a block", () => {
    // The marker at 2 has no parse token, so it counts as text and is written as six characters.
    // The strong "u" at 6..7 therefore has to move on by five, to 11..12.
    const stored = new TestSource({
      content: `${M}x${M}y${M}zu`,
      annotations: [
        parseToken(0, "code_open"),
        record(["fence", 0, 4]),
        parseToken(4, "paragraph_open"),
        record(["strong", 6, 7]),
        record(["paragraph", 4, 7]),
      ],
    }).serialize();
    expect(readBack(stored)).toEqual({
      before: "",
      blocks: ["fence: x\\uFFFCy", "paragraph: zu"],
      marks: ["strong: u"],
    });
  });

  it("keeps text without any block as it is", () => {
    expect(serialize("Hi")).toEqual({ text: "Hi", blocks: [], marks: [] });
  });
});
