/*
 * Pins down how blockifyPdfText turns the lines of PDF pages into headings, list items and
 * paragraphs. Most tests build pages from bare lines and compare the resulting content; those
 * about indentation use textOf, which adds positions and widths. The expectations cover page
 * numbers, hyphens at line ends, items and sentences that run over lines or pages, and the names
 * and occurrence numbers given to blocks. The cases often differ in a single trait, which shows
 * what the outcome hangs on.
 */
import { expect, it } from "vitest";
import type { PdfExtractedPage } from "../../../shared/pdf/extract-pdf-pages.ts";
import type { PdfTextLine } from "../../../shared/pdf/pdf-text-line.ts";
import { blockifyPdfText } from "./blockify-pdf-text.ts";

/**
 * In PDF coordinates y grows upwards, so lines further down have smaller values.
 */
type Line = readonly [text: string, y?: number, maxHeight?: number];

/**
 * The counts are fillers. hasText is true as soon as there is a text or a line, so a page given
 * neither counts as empty.
 */
function page(pageNumber: number, lines: readonly Line[], text = ""): PdfExtractedPage {
  const common = { pageNumber, textItemCount: 1, characterCount: 0, wordCount: 0 };
  return {
    ...common,
    text,
    hasText: text !== "" || lines.length > 0,
    textItems: [],
    lines: lines.map(([line, y, maxHeight]) => ({ ...common, text: line, y, maxHeight }) as PdfTextLine),
  };
}

/**
 * Each argument is one page, a list of lines; pages are numbered from 1.
 */
const blocksOf = (...pages: readonly (readonly Line[])[]) =>
  blockifyPdfText({ pages: pages.map((lines, index) => page(index + 1, lines)) });

it("puts the lines of a page together to headings, lists and paragraphs", () => {
  // Lines of a paragraph lie 12 apart, and the step of 28 from 748 to 720 starts a new one. "2)
  // Wheat" stays an item in spite of its height of 14. "M. Curie" looks like a Roman numeral with
  // a full stop and "2023" like a number of its own, yet both are plain text.
  const blocks = blocksOf([
    ["Costs: an overview:", 780, 11.5],
    ["All of them", 760, 10],
    ["are known.", 748, 10],
    ["Only some", 720, 10],
    ["are not.", 708, 10],
    ["• Rye,", 696, 10],
    ["2) Wheat", 684, 14],
    ["iv. Oats", 672, 10],
    ["M. Curie wrote it", 660, 10],
    ["2023", 648, 10],
  ]);
  expect(blocks.map(({ kind, content, listMarker }) => [kind, content, listMarker])).toEqual([
    ["heading", "Costs: an overview:", undefined],
    ["paragraph", "All of them are known.", undefined],
    ["paragraph", "Only some are not.", undefined],
    ["list_item", "Rye,", "•"],
    ["list_item", "Wheat", "2)"],
    ["list_item", "Oats", "iv."],
    ["paragraph", "M. Curie wrote it 2023", undefined],
  ]);
  expect(blocks[3]).toMatchObject({ listType: "unordered", listLevel: 0, sequence: 3 });
});

it("takes only numbers for those of pages that go on counting at the same edge", () => {
  // At the top, pages 2 and 3 carry 3 and 4; at the bottom, 12 and 13. These go on with the pages
  // and vanish. The 5 on page 5 would have to be a 6 to continue the upper row, so it stays, as do
  // 900 and 9/10.
  const blocks = blocksOf(
    [["The total is"], ["900"]],
    [["3"], ["and no more."], ["12"]],
    [["4"], ["Thank you."], ["- 13 -"]],
    [["PIN:"], ["9/10"]],
    [["5"], ["See you."]],
  );
  expect(blocks.map(({ content }) => content)).toEqual([
    "The total is 900 and no more.",
    "Thank you.",
    "PIN:",
    "9/10",
    "5",
    "See you.",
  ]);
  // Until now, none of them was read. The texts have kept their names.
  expect(blocks[0]?.namingText).toBe("the total is and no more.");
});

it("lets a paragraph run on over a page unless a sentence ends there, and tells repeated footers apart", () => {
  const footer: Line = ["Printed in Kyoto,", 20, 12];
  // Page 1 stops within a sentence, so its block spans pages 1 and 2. Page 2 ends with a full
  // stop, so page 3 begins a new block.
  const blocks = blocksOf(
    [["It goes", 100, 10]],
    [["on here. It ends.", 100, 10]],
    [["New things", 100, 10], footer],
    [["• Another", 100, 10], footer],
  );
  expect(blocks.map(({ content, sourcePages }) => [content, sourcePages])).toEqual([
    ["It goes on here. It ends.", [1, 2]],
    ["New things Printed in Kyoto,", [3]],
    ["Another", [4]],
    ["Printed in Kyoto,", [4]],
  ]);
  // The two items differ only in case and count as the same text, so the second gets index 1, even
  // though it is on another page.
  const repeated = blocksOf([["• Same"]], [["• same"]]);
  expect(repeated.map(({ occurrenceIndex }) => occurrenceIndex)).toEqual([0, 1]);
});

/** Lines at the usual distance, as wide as their letters. */
const textOf = (...lines: readonly (readonly [x: number, text: string, pageNumber?: number])[]) => {
  // Each letter is 5 wide, so ten letters at x 10 end at 60. With the right edge known, a line
  // that ends early can be told from a full one.
  const drawn = lines.map(([x, text, pageNumber = 1], index) => ({
    pageNumber,
    text,
    textItemCount: 1,
    characterCount: 0,
    wordCount: 0,
    x,
    endX: x + 5 * text.length,
    y: 700 - 12 * index,
    maxHeight: 10,
  }));
  // All lines sit in one page object, even those with another page number; only the number on the
  // line itself tells them apart. hasText has to be set because page gives false without lines.
  return blockifyPdfText({ pages: [{ ...page(1, []), hasText: true, lines: drawn }] });
};

it.each([
  ["com-", "pile", "compile"],
  ["com\u00AD", "pile", "compile"],
  ["Trace-", "Monkey", "Trace-Monkey"],
  ["Sun-", "Spider", "SunSpider"],
  ["pages 3-", "4 of it", "pages 3-4 of it"],
  ["a well-", "known word", "a well-known word"],
  ["Vor-", "und Nachteile", "Vor- und Nachteile"],
  ["two-", "to three-year terms", "two- to three-year terms"],
  ["how-", "to-pay guides", "how-to-pay guides"],
  ["pho-", "to albums", "photo albums"],
  ["state-of-the-", "art", "state-of-the-art"],
  ["up-", "to-date", "up-to-date"],
  ["a pre-well-", "known word", "a pre-well-known word"],
  ["a half-pa-", "per hat", "a half-paper hat"],
  ["die Kfz-Versiche-", "rung", "die Kfz-Versicherung"],
  ["a paper-", "known name", "a paper-known name"],
  ["Der Kinder-", "garten", "Der Kindergarten"],
  ["an e-", "mail", "an e-mail"],
  ["owner/ten-", "ant", "owner/tenant"],
  ["see www.pay-", "rent.org", "see www.pay-rent.org"],
  ["he said -", "nothing", "he said - nothing"],
])("joins %j and %j", (line, next, joined) => {
  // Supplies the words that the rest of the document knows. "SunSpider" stands here, so that
  // hyphen goes, while "Trace-Monkey" keeps its own; "well-known" stands here with its hyphen and
  // keeps it. All three lines are on one page and form one paragraph, hence the expected prefix.
  const known = "It is well-known how to pay, as SunSpider is. Kinder, Garten, paper and known.";
  expect(blocksOf([[known], [line], [next]])[0]?.content).toBe(`${known} ${joined}`);
});

it("keeps the lines of an item together, and gives it the name of its first line", () => {
  // "12. March 1990" and "(a)" both start at 25, where the text of item 3 continues, so position
  // alone doesn't decide: the date stays in the sentence, and the letter opens an item. The last
  // line lies left of all items and ends the list.
  const lines = [
    [10, "3. The tenant pays the rent on the first working"],
    [25, "day of each month by bank transfer, as agreed on"],
    [25, "12. March 1990, and not later than on the tenth."],
    [25, "(a) Late payments bear interest from that day on"],
    [40, "until they arrive."],
    [25, "(b) Fees are shared."],
    [10, "4. The keys are returned when the contract ends."],
    [0, "All else is told by law, whatever both agree on."],
  ] as const;
  const texts = textOf(...lines);
  expect(texts.map(({ listMarker, content }) => [listMarker, content])).toEqual([
    [
      "3.",
      "The tenant pays the rent on the first working day of each month by bank transfer, as agreed on 12. March 1990, and not later than on the tenth.",
    ],
    ["(a)", "Late payments bear interest from that day on until they arrive."],
    ["(b)", "Fees are shared."],
    ["4.", "The keys are returned when the contract ends."],
    [undefined, "All else is told by law, whatever both agree on."],
  ]);
  // The first line alone must give the same name and index as the whole item, so recognising more
  // lines as part of an item doesn't rename it.
  const [alone] = textOf(lines[0]);
  const nameOf = ({ namingText, occurrenceIndex }: typeof alone & object) => [namingText, occurrenceIndex];
  expect(nameOf(texts[0]!)).toEqual(nameOf(alone!));
});

// The first item ends at 80 with a full stop, far short of the next line's 245. The second ends at
// 225 against 295, but in the middle of a sentence. The last two have the same positions and
// differ in how the next line begins: small letter or capital.
it.each([
  [
    "whose line ends early",
    [0, "• Rye and wheat."],
    [0, "All of it is grown in the fields behind the mill."],
    false,
  ],
  [
    "whose line ends a little early, but within a sentence",
    [0, "• It is found in the north of the land, where"],
    [0, "all of the ground is covered by forests and by many a lake."],
    true,
  ],
  [
    "of which only the first line is indented",
    [20, "1. You may copy all of it as you"],
    [0, "receive it, in any medium."],
    true,
  ],
  [
    "above a paragraph that lies left of it",
    [20, "1. You may copy all of it as you"],
    [0, "Nobody is liable for any harm."],
    false,
  ],
] as const)("tells what belongs to an item %s", (_, item, line, isWhole) => {
  expect(textOf(item, line)).toHaveLength(isWhole ? 1 : 2);
});

// Both next lines begin with a capital, as German nouns do, so case can't decide. The one at 25
// lines up with the item's second line and belongs to it; the one at 0 doesn't.
it.each([
  [[25, "Vermieter.", 2], true],
  [[0, "Mietvertrag", 2], false],
] as const)("tells whether an item goes on with %j on the next page", (next, isWhole) => {
  // Stops in the middle of a sentence, so the missing full stop doesn't settle either case.
  const item = [
    [10, "1. Der Mieter zahlt die Miete und alle"],
    [25, "Kosten, die er verursacht, an den"],
  ] as const;
  expect(textOf(...item, next)).toHaveLength(isWhole ? 1 : 2);
});

it("leaves out an item of which only the sign can be read", () => {
  // Where readableText is given, the content follows it and not text: the first line has nothing
  // left behind its sign and is dropped, and the third keeps the order "900 • Wheat".
  const lines = [
    { text: "• \u0001\u0002", readableText: "•" },
    { text: "Rye \u0003", readableText: "Rye" },
    { text: "• Wheat900", readableText: "900 • Wheat" },
  ].map((line) => ({ ...line, pageNumber: 1, textItemCount: 1, characterCount: 0, wordCount: 0 }));
  const texts = blockifyPdfText({ pages: [{ ...page(1, []), hasText: true, lines }] });
  expect(texts.map(({ content }) => content)).toEqual(["Rye", "900 • Wheat"]);
});

it("makes do with a page's text where its lines are unknown, and with a page that is only a number", () => {
  // The first page has only a text, whose line breaks and spaces shrink to single spaces. The
  // second adds nothing. The 7 has no neighbouring number to count on from, so it is kept as text.
  const pages = [page(1, [], "One\n\n two "), page(2, []), page(3, [["7"]])];
  expect(blockifyPdfText({ pages }).map(({ content }) => content)).toEqual(["One two 7"]);
});
