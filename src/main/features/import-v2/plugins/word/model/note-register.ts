/*
 * Finds footnotes, endnotes and comments by their id and labels them when the text first refers to
 * them. The constructor indexes the three XML texts, and refer then counts within the kind and
 * stores the note under its path. Labels follow the order of these calls, so the text has to be
 * read from front to back.
 */
import { readXmlElements } from "../xml/read-xml-elements.ts";
import type { XmlElement } from "../xml/xml-element.ts";
import { formatNumber } from "./format-number.ts";
import type { WordNoteKind } from "./word-document-ast.ts";

export interface RegisteredNote {
  readonly kind: WordNoteKind;
  readonly path: string;
  readonly label: string;
  readonly element: XmlElement;
}

type NoteTexts = Readonly<Record<WordNoteKind, string | undefined>>;

/** The notes of a document, numbered in the order in which its text refers to them. */
export class NoteRegister {
  readonly #elements: Readonly<Record<WordNoteKind, ReadonlyMap<string | undefined, XmlElement>>>;
  readonly #notes = new Map<string, RegisteredNote>();
  readonly #counts: Record<WordNoteKind, number> = { footnote: 0, endnote: 0, comment: 0 };

  constructor({ footnote, endnote, comment }: NoteTexts) {
    // Where two elements share an id, the later one wins.
    const byId = (xml: string | undefined, name: string) =>
      new Map(readXmlElements(xml ?? "", [name]).map((element) => [element.attributes.id, element]));
    this.#elements = {
      footnote: byId(footnote, "footnote"),
      endnote: byId(endnote, "endnote"),
      comment: byId(comment, "comment"),
    };
  }

  /** Those to which nothing refers are not shown anywhere. A note may refer to further ones. */
  get notes(): Iterable<RegisteredNote> {
    // The iterator of a Map also reaches entries added while it runs, so a note first referred to
    // from within another note is still visited.
    return this.#notes.values();
  }

  refer(kind: WordNoteKind, id: string | undefined): RegisteredNote | undefined {
    const element = this.#elements[kind].get(id);
    if (!element) return undefined;
    const path = `${kind}.${id}`;
    const known = this.#notes.get(path);
    if (known) return known;
    // This comes before the label is made, since #labelOf reads the count.
    this.#counts[kind] += 1;
    const note = { kind, path, label: this.#labelOf(kind, element), element };
    this.#notes.set(path, note);
    return note;
  }

  /**
   * The third comment, with the initials "AB", becomes "AB3": one count runs through the comments
   * of all authors.
   */
  #labelOf(kind: WordNoteKind, { attributes: { initials, author = "" } }: XmlElement): string {
    const count = this.#counts[kind];
    if (kind === "footnote") return String(count);
    if (kind === "endnote") return formatNumber(count, "lowerRoman");
    return (initials || author.slice(0, 1) || "C") + count;
  }
}
