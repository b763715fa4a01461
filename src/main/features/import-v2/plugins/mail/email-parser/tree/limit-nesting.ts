/** As deep as browsers go. No mail is written deeper, except to bring down its reader. */
const MAX_DEPTH = 512;
const MAX_OPEN_FORMATS = 32;
/** Formats that are left open are opened again in every following paragraph, which can make millions of them. */
const MAX_REOPENED_FORMATS = 50_000;
/** Ends nothing. Its attributes go with it. */
const NO_TAG = "</wbr";
/** With its body, row and cell. */
const LEVELS_OF_TABLE = 4;

const TAG = /<(\/?)([a-z][a-z0-9]*)/gi;

/** They hold nothing, or none of their like, and often nobody closes them. */
const NOT_NESTING = new Set(
  (
    "a area base body br button caption col colgroup embed frame head hr html img input link meta nobr " +
    "option param source tbody td tfoot th thead tr track wbr"
  ).split(" "),
);
const FORMATTING = new Set("b big code em font i s small strike strong tt u".split(" "));
const INLINE = new Set(
  "abbr bdi bdo cite del dfn ins kbd label mark q samp span sub sup time var".split(" "),
);

/** They end the paragraph before them. */
const PARAGRAPHS = new Set(["p", "li", "dd", "dt"]);

/** HTML in which tags that would nest too deep are mere breaks. */
export function limitNesting(html: string): string {
  const open = new OpenElements();
  return html.replace(TAG, (tag, slash: string, written: string) => {
    const name = written.toLowerCase();
    if (PARAGRAPHS.has(name)) return slash ? tag : open.startParagraph() + tag;
    if (NOT_NESTING.has(name)) return tag;
    if (slash) {
      open.close(name);
      return tag;
    }
    const isInline = FORMATTING.has(name) || INLINE.has(name);
    const before = isInline ? "" : open.startParagraph();
    if (open.add(name)) return before + tag;
    return before + (isInline ? NO_TAG : "<br");
  });
}

/** What is open at a place of the text, as browsers see it. */
class OpenElements {
  readonly #names: string[] = [];
  #depth = 0;
  #formats = 0;
  #reopenedFormats = 0;

  /** Not when there are too many. */
  add(name: string): boolean {
    const isFull = FORMATTING.has(name)
      ? this.#formats >= MAX_OPEN_FORMATS || this.#reopenedFormats > MAX_REOPENED_FORMATS
      : this.#depth >= MAX_DEPTH;
    if (isFull) return false;
    this.#names.push(name);
    this.#count(name, 1);
    return true;
  }

  /** Gives the end tags of all formats once too many were opened again. From then on there are none. */
  startParagraph(): string {
    if (this.#formats === 0) return "";
    // Those around a table don't reach into its cells.
    const names = this.#names.slice(this.#names.lastIndexOf("table") + 1);
    const formats = names.filter((name) => FORMATTING.has(name)).reverse();
    this.#reopenedFormats += formats.length;
    if (this.#reopenedFormats <= MAX_REOPENED_FORMATS) return "";
    for (const name of formats) this.close(name);
    return formats.map((name) => `</${name}>`).join("");
  }

  /** An end tag may also end nothing, or with its own element all that was left open inside. */
  close(name: string): void {
    for (let index = this.#names.length - 1; index >= 0; index -= 1) {
      const candidate = this.#names[index]!;
      if (candidate === name) {
        const closed = this.#names.splice(index, FORMATTING.has(name) ? 1 : this.#names.length - index);
        for (const closedName of closed) this.#count(closedName, -1);
        return;
      }
      if (candidate === "table") return;
      if (INLINE.has(name) && !INLINE.has(candidate) && !FORMATTING.has(candidate)) return;
    }
  }

  #count(name: string, change: 1 | -1): void {
    this.#depth += change * (name === "table" ? LEVELS_OF_TABLE : 1);
    if (FORMATTING.has(name)) this.#formats += change;
  }
}
