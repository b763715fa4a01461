/** The time of the markdown parser grows with the square of the marks in one paragraph; ten thousand take seconds. */
const MAX_MARKS_PER_PARAGRAPH = 10_000;
/** It grows as well with the square of the quotes and list items that lie in each other. */
export const MAX_NESTING = 256;
/** And with that of the headings that are made by a line below them. */
const MAX_UNDERLINES = 3_000;
/** Behind each of these without an end, it reads the rest of the paragraph in vain. */
const OPEN_ENDS = [
  [/<!--/g, "-->"],
  [/<\?/g, "?>"],
  [/<!\[CDATA\[/g, "]]>"],
  [/<![a-z]/gi, ">"],
] as const;
const MAX_CHARACTERS_IN_VAIN = 100_000_000;
/** What the thread of an import has to spare. */
const MAX_KILOBYTES = 1_500_000;
/** What the parser takes. Quotes and items count anew for each line in them. */
const KILOBYTES = { line: 3, text: 7, container: 2, mark: 3, tagOrCell: 5 };
/** Each quote is also read by itself, so that a line costs twice as much where it lies in twenty. */
const NESTING_OF_DOUBLE_COST = 20;
const TAB_COLUMNS = 4;

const TABS = /\t/g;
const MARKS = /[*_~`[\]]/g;
const TAGS_AND_CELLS = /[<&|]/g;
const LINE_END = /\r\n?|\n/;
/** The marks that begin or end code, and what stands behind them. */
const FENCE = /^\s*(`{3,}(?=[^`]*$)|~{3,})\s*(.*)/;
/** Each item of a list, heading and row of a table is a text of its own. */
const OWN_TEXT = /^[\s>]*(?:(?:[-+*]|#{1,6}|\d{1,9}[.)])\s|\|)/;
const UNDERLINE = /^[\s>]*(?:-+|=+)\s*$/;
/** The sign of a quote or an item, at the start of a line or behind another one. */
const CONTAINER = /([ \t]*)(>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]|$))/gy;

/** Whether a text would hold up an import. It is no text for reading then, but the output of some program. */
export function hasTooMuchMarkup(text: string): boolean {
  if (text.length <= MAX_NESTING) return false;
  const markup = new Markup();
  return text.split(LINE_END).some((line) => markup.isTooMuchWith(line));
}

/** What the lines of a text have told so far. */
class Markup {
  /** Where the texts of the list items begin that are open. */
  readonly #itemColumns: number[] = [];
  #marksOfParagraph = 0;
  /** How many of each kind have begun in the paragraph, and not ended. */
  #openEnds = OPEN_ENDS.map(() => 0);
  #charactersInVain = 0;
  #underlines = 0;
  #kilobytes = 0;
  /** The marks by which the code has begun that is open. */
  #fence = "";
  #isInText = false;

  isTooMuchWith(line: string): boolean {
    const [, marks = "", language] = FENCE.exec(line) ?? [];
    const isFence = this.#fence ? language === "" && marks.startsWith(this.#fence) : marks !== "";
    if (isFence) this.#fence = this.#fence ? "" : marks;
    const isText = !isFence && !this.#fence && line.trim() !== "";
    const isUnderline = isText && this.#isInText && UNDERLINE.test(line);
    if (isUnderline) this.#underlines += 1;
    this.#kilobytes += KILOBYTES.line;
    if (!isText || isUnderline || OWN_TEXT.test(line)) {
      this.#marksOfParagraph = 0;
      this.#openEnds.fill(0);
      this.#isInText = false;
    }
    if (isText && this.#isTooMuchWithText(line)) return true;
    return this.#underlines > MAX_UNDERLINES || this.#kilobytes > MAX_KILOBYTES;
  }

  #isTooMuchWithText(line: string): boolean {
    const marks = countOf(MARKS, line);
    const nesting = this.#nestingOf(line);
    this.#marksOfParagraph += marks;
    this.#kilobytes +=
      (this.#isInText ? 0 : KILOBYTES.text) +
      nesting * KILOBYTES.container * (1 + nesting / NESTING_OF_DOUBLE_COST) +
      marks * KILOBYTES.mark +
      countOf(TAGS_AND_CELLS, line) * KILOBYTES.tagOrCell;
    this.#isInText = true;
    this.#countInVain(line);
    return (
      this.#marksOfParagraph > MAX_MARKS_PER_PARAGRAPH ||
      nesting > MAX_NESTING ||
      this.#charactersInVain > MAX_CHARACTERS_IN_VAIN
    );
  }

  #countInVain(line: string): void {
    for (const [kind, [beginning, end]] of OPEN_ENDS.entries()) {
      const ended = line.lastIndexOf(end);
      if (ended >= 0) this.#openEnds[kind] = 0;
      this.#openEnds[kind]! += countOf(beginning, line.slice(ended + 1));
      this.#charactersInVain += this.#openEnds[kind]! * line.length;
    }
  }

  /** In how many quotes and items the text of a line lies, if it begins with a sign of one. */
  #nestingOf(line: string): number {
    const columns = this.#itemColumns;
    let column = 0;
    let quotes = 0;
    for (const [, blanks = "", sign = ""] of line.matchAll(CONTAINER)) {
      column += blanks.length + countOf(TABS, blanks) * (TAB_COLUMNS - 1);
      if (sign === ">") {
        quotes += 1;
      } else {
        while (columns.length > 0 && columns.at(-1)! > column) columns.pop();
        columns.push(column + sign.length + 1);
      }
      column += sign.length;
    }
    return column === 0 ? 0 : quotes + columns.length;
  }
}

const countOf = (signs: RegExp, text: string): number => text.match(signs)?.length ?? 0;
