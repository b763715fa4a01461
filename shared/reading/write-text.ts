import { type PlainRecord, recordOf, textOf } from "../values.ts";
import { type AnnotatedText, attributesOf } from "./annotated-text.ts";
import type { TaskDates } from "./text/date-tasks.ts";
import { withoutWikiLinks } from "./text/link-notes.ts";
import { writeMarks } from "./text/write-marks.ts";
import { writeTaskDates } from "./text/write-task-dates.ts";

const QUOTES: readonly unknown[] = ["blockquote", "callout"];
const LISTS: readonly unknown[] = ["bullet_list", "ordered_list"];
const RULES: readonly unknown[] = ["horizontal_rule", "thematic_break"];
/** Other signs only say that something is an item. */
const IS_NUMBER = /[\p{L}\p{N}]/u;

/**
 * A text for whoever gets no drawing of it, such as a model. What was written as Markdown stays so. For a row of a list,
 * the text `isLine`: without signs of footnotes, and with the names of links alone.
 */
export function writeText(read: AnnotatedText, { isLine = false } = {}): string {
  return !isLine && read.written !== undefined ? read.written : new TextWriter(read, isLine).write();
}

class TextWriter {
  readonly #read: AnnotatedText;
  readonly #isLine: boolean;
  /** One alone needs no sign: that it is an item tells nothing. */
  readonly #hasSeveralItems: boolean;
  /** None of them is empty. A line can have thousands, so that they are only joined at the end. */
  readonly #pieces: string[] = [];
  /** Stands before further lines of what is being written. */
  #lead = "";
  /** Text goes on in the line that there is. */
  #isOpen = false;
  /** Nothing stands in the cell yet. */
  #isNewCell = false;
  /** Of a task, which follow its text. */
  #dates = "";
  /** What comes next in numbered lists, by how deep they lie. */
  readonly #numbers: number[] = [];

  constructor(read: AnnotatedText, isLine: boolean) {
    this.#read = read;
    this.#isLine = isLine;
    this.#hasSeveralItems = read.blocks.filter(({ type }) => type === "list_item").length > 1;
  }

  write(): string {
    const { blocks } = this.#read;
    for (const [index, piece] of writeMarks(this.#read, this.#isLine).entries()) {
      if (index > 0) this.#begin(blocks[index - 1] ?? {}, blocks[index - 2]?.type);
      this.#add(nameAttribute(blocks[index - 1], piece));
    }
    const text = this.#pieces.join("");
    // The first line of code may stand farther in.
    return this.#isLine ? text.trim() : text.replace(/^\s*\n/, "").trimEnd();
  }

  #begin(block: PlainRecord, typeBefore: unknown): void {
    const { type } = block;
    const attributes = attributesOf(block);
    const parents: readonly unknown[] = Array.isArray(block.parents) ? block.parents : [];
    if (type === "table" || type === "blockquote") return;
    if (LISTS.includes(type)) {
      this.#numbers[parents.length] = Number(attributes.start ?? attributes.order) || 1;
    } else if (type === "list_item") this.#beginItem(attributes, parents);
    else if (type === "callout") this.#beginCallout(attributes, parents);
    else if (type === "artifact" && attributes.command === "update" && !this.#isLine) {
      this.#beginLine(`**Changes to ${attributes.title ?? attributes.artifactId}**`, parents);
      this.#isOpen = false;
    } else if (type === "table_row") this.#beginLine("", parents);
    else if (type === "table_cell") {
      const separator = this.#isLine ? " | " : "\t";
      this.#continue(typeBefore === "table_row" ? "" : separator);
      this.#isNewCell = true;
    } else if (type === "media" || type === "image") this.#add(this.#nameFile(attributes));
    else if (type === "evernote_crypt") {
      this.#add(`Encrypted text${attributes.hint ? ` (hint: ${attributes.hint})` : ""}`);
    } else if (RULES.includes(type)) {
      this.#beginLine("", parents);
      this.#add(this.#isLine ? "" : "---");
    } else if (!this.#isOpen) {
      if (parents.includes("table_cell")) this.#continue(" ");
      else this.#beginLine("", parents);
    }
  }

  #beginItem(attributes: PlainRecord, parents: readonly unknown[]): void {
    const list = parents.findLastIndex((type) => LISTS.includes(type));
    this.#beginLine(this.#signOf(attributes, parents), parents.toSpliced(list, list < 0 ? 0 : 1));
    this.#lead = this.#leadOf(parents);
    this.#dates = attributes.dates ? writeTaskDates(attributes.dates as TaskDates) : "";
  }

  #beginCallout({ title, rawType, calloutType, isTitled }: PlainRecord, parents: readonly unknown[]): void {
    const sign = this.#isLine ? "" : `[!${rawType ?? calloutType ?? "note"}] `;
    this.#beginLine(sign + textOf(title), [...parents, "callout"]);
    // A title with links or formatting follows as the first paragraph.
    this.#isOpen = isTitled === true;
  }

  #beginLine(sign: string, parents: readonly unknown[]): void {
    const lead = this.#leadOf(parents);
    // Right below a quotation, Markdown would take it for a part of that.
    const gap = this.#lead.startsWith(">") && !lead.startsWith(">") ? "\n" : "";
    this.#lead = lead;
    if (this.#isNewCell && parents.includes("table_cell")) this.#continue(sign);
    else this.#push((this.#isLine ? " " : `${gap}\n`) + lead + sign);
    this.#isNewCell = false;
    this.#isOpen = true;
  }

  #leadOf(parents: readonly unknown[]): string {
    if (this.#isLine) return "";
    const quotes = parents.filter((type) => QUOTES.includes(type)).length;
    return "> ".repeat(quotes) + "  ".repeat(parents.filter((type) => LISTS.includes(type)).length);
  }

  #continue(separator: string): void {
    this.#push(separator);
    this.#isOpen = true;
  }

  #add(piece: string): void {
    // Behind the sign of an item, blanks mean nothing.
    const text = this.#isOpen && this.#pieces.at(-1)?.endsWith(" ") ? piece.trimStart() : piece;
    const written = this.#lead ? this.#leadLines(text) : text;
    if (text.trim() === "") {
      this.#push(written);
      return;
    }
    this.#push(this.#dates ? `${written.trimEnd()} (${this.#dates})` : written);
    this.#dates = "";
    this.#isOpen = false;
    this.#isNewCell = false;
  }

  #push(piece: string): void {
    if (piece !== "") this.#pieces.push(piece);
  }

  /** A quotation would end at an empty line. */
  #leadLines(text: string): string {
    return (text.endsWith("\n") ? text.trimEnd() : text).replaceAll("\n", `\n${this.#lead}`);
  }

  #signOf(attributes: PlainRecord, parents: readonly unknown[]): string {
    const { markerType, isChecked, label, footnote, listOrder } = attributes;
    const number = this.#countItem(parents);
    if (footnote) return this.#isLine ? "" : `[^${footnote}]: `;
    if (markerType === "checkbox") {
      if (this.#isLine) return isChecked === true ? "☑ " : "☐ ";
      return isChecked === true ? "- [x] " : "- [ ] ";
    }
    if (typeof label === "string" && IS_NUMBER.test(label)) return `${label} `;
    if (number > 0) return `${Number(listOrder) || number}. `;
    return this.#hasSeveralItems && !this.#isLine ? "- " : "";
  }

  /** Its number in a numbered list, or 0. */
  #countItem(parents: readonly unknown[]): number {
    if (parents.at(-1) !== "ordered_list") return 0;
    const number = this.#numbers[parents.length - 1] ?? 1;
    this.#numbers[parents.length - 1] = number + 1;
    return number;
  }

  #nameFile(attributes: PlainRecord): string {
    return this.#isLine ? withoutWikiLinks(textOf(attributes.written)) || " " : writeFile(attributes);
  }
}

/** Only some attributes of an outline have their names in the text, too. */
function nameAttribute({ type, attributes }: PlainRecord = {}, piece: string): string {
  if (type !== "roam_attribute") return piece;
  const name = `${recordOf(attributes).key}:: `;
  return piece.startsWith(name) ? piece : name + piece;
}

/** Files that belong to a text but stand nowhere in it are told beside it. */
function writeFile({ source, written, alt, filename, src }: PlainRecord): string {
  if (source === "metadata") return "";
  if (typeof written === "string") return written;
  const name = textOf(filename) || textOf(alt);
  const address = textOf(src);
  return /^https?:/i.test(address) ? `![${name}](${address})` : name && `![[${name}]]`;
}
