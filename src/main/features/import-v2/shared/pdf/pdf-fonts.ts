import type { PdfTextItem } from "./pdf-text-item.ts";

interface FontText {
  /** Without blanks. */
  characterCount: number;
  readonly controlCounts: Map<string, number>;
}

const CONTROLS = /\p{Cc}/gu;
const MOST_CONTROLS = 0.1;
/** Words have some seven letters. */
const LEAST_BLANKS = 0.05;
const MOST_BLANKS = 0.5;
const LEAST_BLANKS_OF_CONTROLS = 0.9;

/** The fonts of a document. Some don't say which letters they show: their text arrives as control characters. */
export class PdfFonts {
  readonly #texts = new Map<string, FontText>();

  note(item: PdfTextItem): PdfTextItem {
    const { fontName = "", text } = item;
    const font = this.#texts.get(fontName) ?? { characterCount: 0, controlCounts: new Map() };
    this.#texts.set(fontName, font);
    font.characterCount += text.replaceAll(" ", "").length;
    for (const [control] of text.matchAll(CONTROLS)) {
      font.controlCounts.set(control, (font.controlCounts.get(control) ?? 0) + 1);
    }
    return item;
  }

  get sayAllLetters(): boolean {
    return [...this.#texts.values()].every(({ controlCounts }) => controlCounts.size === 0);
  }

  /** Whether letters are lost. Beside other text, a font that shows a single sign draws the points of lists. */
  get hasUnreadableText(): boolean {
    const fonts = [...this.#texts.values()].filter(({ characterCount }) => characterCount > 0);
    const unreadable = fonts.filter(isUnreadable);
    const isAll = unreadable.length === fonts.length;
    return unreadable.some(({ controlCounts }) => isAll || controlCounts.size > 1);
  }

  /** What can be read of an item, once the whole document was noted. */
  read(item: PdfTextItem): PdfTextItem {
    const font = this.#texts.get(item.fontName ?? "");
    if (!font || font.controlCounts.size === 0) return item;
    const blank = findBlank(font);
    const written = blank === undefined ? item.text : item.text.replaceAll(blank, " ");
    const text = isUnreadable(font) ? "" : written.replace(CONTROLS, "");
    return { ...item, text, isWhitespace: text.trim() === "" };
  }
}

function isUnreadable(font: FontText): boolean {
  const { characterCount, controlCounts } = font;
  const blank = findBlank(font);
  const controls = sumOf(controlCounts) - (blank === undefined ? 0 : controlCounts.get(blank)!);
  return controls > MOST_CONTROLS * characterCount;
}

/** Some fonts say all letters, and only not what stands between words. */
function findBlank({ characterCount, controlCounts }: FontText): string | undefined {
  const [[control, count] = ["", 0]] = [...controlCounts].sort(([, one], [, other]) => other - one);
  const isFrequent = count >= LEAST_BLANKS * characterCount && count <= MOST_BLANKS * characterCount;
  return isFrequent && count >= LEAST_BLANKS_OF_CONTROLS * sumOf(controlCounts) ? control : undefined;
}

const sumOf = (counts: ReadonlyMap<string, number>): number =>
  [...counts.values()].reduce((sum, count) => sum + count, 0);
