import type { PdfTextLine } from "../../../shared/pdf/pdf-text-line.ts";
import { readRoman } from "./list-numbers.ts";

const NUMBER =
  /^(?:page\s*)?[-–—]?\s*(?!(?:19|20)\d\d$)(\d{1,4})\s*[-–—]?(?:\s*(?:of|\/)\s*\d{1,4})?$|^[ivxl]{1,7}$/i;

export interface NumbersAtEdges {
  /** All that stand alone in the first or last line of a page. */
  readonly all: ReadonlySet<PdfTextLine>;
  /** Those that go on counting from page to page at the same edge. Any other may be the total of a bill. */
  readonly ofPages: ReadonlySet<PdfTextLine>;
}

export function findNumbersAtEdges(lines: readonly PdfTextLine[]): NumbersAtEdges {
  const pages = [...Map.groupBy(lines, ({ pageNumber }) => pageNumber).values()].filter(
    ({ length }) => length > 1,
  );
  const edges = [0, -1].map((edge) =>
    pages.map((page) => page.at(edge)!).filter(({ text }) => NUMBER.test(text.trim())),
  );
  return { all: new Set(edges.flat()), ofPages: new Set(edges.flatMap(findCounting)) };
}

const findCounting = (numbers: readonly PdfTextLine[]): PdfTextLine[] =>
  numbers.filter((line, index) =>
    [numbers[index - 1], numbers[index + 1]].some((other) => other && startOf(other) === startOf(line)),
  );

/** With which number the pages began if each had one. */
function startOf({ text, pageNumber }: PdfTextLine): number {
  const [, digits] = NUMBER.exec(text.trim())!;
  return (digits === undefined ? readRoman(text.trim().toLowerCase()) : Number(digits)) - pageNumber;
}
