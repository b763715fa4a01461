import { type PlainRecord, textOf } from "../values.ts";
import { type AnnotatedText, attributesOf } from "./annotated-text.ts";
import type { TaskDates } from "./date-tasks.ts";
import { withoutWikiLinks } from "./link-notes.ts";
import { writeMarks } from "./write-marks.ts";
import { writeTaskDates } from "./write-task-dates.ts";

const QUOTES: readonly unknown[] = ["blockquote", "callout"];
const LISTS: readonly unknown[] = ["bullet_list", "ordered_list"];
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
  #text = "";
  /** Stands before further lines of what is being written. */
  #lead = "";
  /** Text goes on in the line that there is. */
  #isOpen = false;
  /** Of a task, which follow its text. */
  #dates = "";
  /** What comes next in numbered lists, by how deep they lie. */
  readonly #numbers: number[] = [];

  constructor(read: AnnotatedText, isLine: boolean) {
    this.#read = read;
    this.#isLine = isLine;
  }

  write(): string {
    const { blocks } = this.#read;
    for (const [index, piece] of writeMarks(this.#read, this.#isLine).entries()) {
      if (index > 0) this.#begin(blocks[index - 1] ?? {}, blocks[index - 2]?.type);
      this.#add(piece);
    }
    return this.#text.trim();
  }

  #begin(block: PlainRecord, typeBefore: unknown): void {
    const attributes = attributesOf(block);
    const parents: readonly unknown[] = Array.isArray(block.parents) ? block.parents : [];
    const quote = "> ".repeat(parents.filter((type) => QUOTES.includes(type)).length);
    const lists = parents.filter((type) => LISTS.includes(type)).length;
    const lead = quote + "  ".repeat(lists);
    switch (block.type) {
      case "table":
      case "blockquote":
        return;
      case "bullet_list":
      case "ordered_list":
        this.#numbers[parents.length] = Number(attributes.start ?? attributes.order) || 1;
        return;
      case "list_item":
        this.#beginLine(
          quote + "  ".repeat(Math.max(0, lists - 1)) + this.#signOf(attributes, parents),
          lead,
        );
        this.#dates = attributes.dates ? writeTaskDates(attributes.dates as TaskDates) : "";
        return;
      case "callout":
        this.#beginLine(`${quote}> ${this.#titleOf(attributes)}`, `${quote}> `);
        // A title with links or formatting follows as the first paragraph.
        this.#isOpen = attributes.isTitled === true;
        return;
      case "table_row":
        this.#beginLine(lead, lead);
        return;
      case "table_cell":
        if (typeBefore !== "table_row") this.#text += this.#isLine ? " | " : "\t";
        this.#isOpen = true;
        return;
      case "media":
      case "image":
        this.#add(this.#isLine ? withoutWikiLinks(textOf(attributes.written)) || " " : writeFile(attributes));
        return;
      case "evernote_crypt":
        this.#add(`Encrypted text${attributes.hint ? ` (hint: ${attributes.hint})` : ""}`);
        return;
      case "horizontal_rule":
      case "thematic_break":
        this.#beginLine(`${lead}---`, lead);
        this.#isOpen = false;
        return;
      default:
        if (this.#isOpen) return;
        if (parents.includes("table_cell")) this.#add(" ");
        else this.#beginLine(lead, lead);
    }
  }

  #beginLine(beginning: string, lead: string): void {
    const isFirst = this.#text === "";
    if (this.#isLine) this.#text += `${isFirst ? "" : " "}${beginning.replace(/^[> ]+|^---$/g, "")}`;
    else this.#text += `${isFirst ? "" : "\n"}${beginning}`;
    this.#lead = this.#isLine ? "" : lead;
    this.#isOpen = true;
  }

  #add(piece: string): void {
    // Behind the sign of an item, blanks mean nothing.
    const text = this.#isOpen && this.#text.endsWith(" ") ? piece.trimStart() : piece;
    this.#text += this.#lead ? text.trimEnd().replaceAll("\n", `\n${this.#lead}`) : text;
    if (text.trim() === "") return;
    this.#isOpen = false;
    if (this.#dates) this.#text = `${this.#text.trimEnd()} (${this.#dates})`;
    this.#dates = "";
  }

  #signOf(attributes: PlainRecord, parents: readonly unknown[]): string {
    const { markerType, isChecked, label, footnote, listOrder } = attributes;
    const isNumbered = parents.at(-1) === "ordered_list";
    const number = isNumbered ? this.#numbers[parents.length - 1]! : 0;
    if (isNumbered) this.#numbers[parents.length - 1] = number + 1;
    if (footnote) return this.#isLine ? "" : `[^${footnote}]: `;
    if (markerType === "checkbox") {
      if (this.#isLine) return isChecked === true ? "☑ " : "☐ ";
      return isChecked === true ? "- [x] " : "- [ ] ";
    }
    if (typeof label === "string" && IS_NUMBER.test(label)) return `${label} `;
    if (isNumbered) return `${Number(listOrder) || number}. `;
    return this.#hasSeveralItems() && !this.#isLine ? "- " : "";
  }

  /** One alone needs no sign: that it is an item tells nothing. */
  #hasSeveralItems(): boolean {
    return this.#read.blocks.filter(({ type }) => type === "list_item").length > 1;
  }

  #titleOf({ title, rawType, calloutType }: PlainRecord): string {
    if (this.#isLine) return textOf(title);
    return [`[!${rawType ?? calloutType ?? "note"}]`, textOf(title)].filter(Boolean).join(" ");
  }
}

/** Files that belong to a text but stand nowhere in it are told beside it. */
function writeFile({ source, written, alt, filename, src }: PlainRecord): string {
  if (source === "metadata") return "";
  if (typeof written === "string") return written;
  const name = textOf(filename) || textOf(alt);
  const address = textOf(src);
  return /^https?:/i.test(address) ? `![${name}](${address})` : name && `![[${name}]]`;
}
