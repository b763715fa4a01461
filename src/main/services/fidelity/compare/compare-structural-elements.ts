/*
 * Compares how often each structural element stands in the source with how often it is found in
 * the record blocks. An element is first looked for by its sign in the blocks' texts; where the
 * source doesn't write it with that sign, the blocks' built-in structure is counted instead. The
 * score is taken from the totals over all compared elements, while issues go by the ratio of each
 * single element.
 */
import type { FidelityIssue } from "../../../../../shared/fidelity/dimension-result.ts";
import { countPattern, type ElementPattern } from "../inventory/count-elements.ts";
import { countBuiltIn } from "./built-in-elements.ts";
import type { Comparator } from "./comparator.ts";
import { findRecordBlocks } from "./find-record-blocks.ts";
import { readRecordText } from "./read-record-text.ts";

const DIMENSION = "structuralElements";
const LOSS_BELOW = 0.95;
const GAIN_ABOVE = 1.5;

/**
 * Most markers leave the tag open so that attributes may follow. Short names need a blank or a
 * closing bracket, since a bare "<b" would also match "<br" and a bare "<u" would match "<ul".
 */
const DEFAULT_MARKERS: Readonly<Record<string, ElementPattern>> = {
  ordered_list: "<ol",
  unordered_list: "<ul",
  list_item: "<li",
  table: "<table",
  table_row: "<tr",
  table_cell: ["<td", "<th"],
  link: "<a ",
  bold: ["<b>", "<b ", "<strong"],
  italic: ["<i>", "<i ", "<em>", "<em "],
  underline: ["<u>", "<u "],
  code_block: ["<pre", "<code"],
  heading_1: "<h1",
  heading_2: "<h2",
  heading_3: "<h3",
  heading_4: "<h4",
  horizontal_rule: "<hr",
  line_break: "<br",
  media_ref: "<en-media",
  checkbox: "<en-todo",
  encrypted: "<en-crypt",
  paragraph: "<p>",
  div: "<div",
  image_ref: 'type="image/',
  audio_ref: 'type="audio/',
  pdf_ref: 'type="application/pdf"',
};

export const compareStructuralElements: Comparator = ({ elements, elementPatterns, records }, tree) => {
  // A source without any element counts has nothing to lose, so it passes in full.
  if (Object.keys(elements).length === 0) {
    const detail = { elements: [], totalSourceElements: 0, totalBlockElements: 0 };
    return { score: 1, passed: true, detail, issues: [] };
  }
  const blocks = findRecordBlocks(tree);
  const texts = blocks.map(readRecordText);
  const countInBlocks = (element: string, sourceCount: number): number | undefined => {
    // The inventory's own pattern comes first, then the default marker, then the bare start of a
    // tag: an element "aside" known to neither is sought as "<aside".
    const pattern = elementPatterns[element] ?? DEFAULT_MARKERS[element] ?? `<${element}`;
    const count = texts.reduce((sum, text) => sum + countPattern(text, pattern), 0);
    // A low count in the text is a real loss only if the raw source uses the sign. Take 5 tables
    // in the source and 3 signs in the texts: if some raw content holds the sign, 3 stands; if
    // none does, the built-in tables are counted.
    const isSignInText =
      count >= sourceCount ||
      records.some(({ attributes }) => countPattern(attributes._rawContent, pattern) > 0);
    return isSignInText ? count : countBuiltIn(element, blocks);
  };
  const compared = Object.entries(elements).flatMap(([element, sourceCount]): ElementComparison[] => {
    const blockCount = sourceCount > 0 ? countInBlocks(element, sourceCount) : undefined;
    // Undefined means the element was absent from the source or can't be counted in blocks. It is
    // left out altogether, as a 0 would read as a complete loss.
    return blockCount === undefined
      ? []
      : [{ element, sourceCount, blockCount, ratio: blockCount / sourceCount }];
  });
  const totalSourceElements = compared.reduce((sum, { sourceCount }) => sum + sourceCount, 0);
  const totalBlockElements = compared.reduce((sum, { blockCount }) => sum + blockCount, 0);
  // Elements are summed before dividing, so frequent ones weigh more. With 90 of 90 line breaks
  // and 5 of 10 links the score is 0.95, and the links show up only as an issue.
  const score = totalSourceElements === 0 ? 1 : Math.min(totalBlockElements / totalSourceElements, 1);
  return {
    score,
    passed: score >= LOSS_BELOW,
    detail: { elements: compared, totalSourceElements, totalBlockElements, elementCount: compared.length },
    issues: compared.flatMap(describeChange),
  };
};

interface ElementComparison {
  readonly element: string;
  readonly sourceCount: number;
  readonly blockCount: number;
  readonly ratio: number;
}

/**
 * Ratios from 0.95 to 1.5 are quiet. A loss at 0.7 is medium and at 0.4 high; a gain at 1.6 is low
 * and at 2.5 high.
 */
function describeChange({ element, sourceCount, blockCount, ratio }: ElementComparison): FidelityIssue[] {
  const isLoss = ratio < LOSS_BELOW;
  if (!isLoss && ratio <= GAIN_ABOVE) return [];
  const isGrave = ratio < 0.5 || ratio > 2;
  const kind = isLoss ? "lost" : "gained";
  const counts = `${sourceCount} source -> ${blockCount} block`;
  const difference = Math.abs(sourceCount - blockCount);
  return [
    {
      severity: isGrave ? "high" : isLoss ? "medium" : "low",
      dimension: DIMENSION,
      expected: sourceCount,
      actual: blockCount,
      description: `Element "${element}" ${kind}: ${counts} (ratio ${ratio.toFixed(3)}, ${kind} ~${difference})`,
    },
  ];
}
