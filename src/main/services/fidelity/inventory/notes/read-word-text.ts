import { addressIn, withAnchor } from "../../../../features/import-v2/plugins/word/model/link-address.ts";
import type { WordRelationship } from "../../../../features/import-v2/plugins/word/package/word-package.ts";
import { type ParagraphRole, readParagraphRole, readWordStyles } from "./read-word-styles.ts";
import { readXml, type XmlAttributes, type XmlReader } from "./read-xml.ts";

const MAX_HEADING_LEVEL = 6;
/** Parts of formulas, and how a word is read aloud. In a line of text a sign stands before them, so that no word goes on. */
const PARTS_BEHIND_SIGNS: ReadonlySet<string> = new Set(["d", "den", "rt", "sub", "sup"]);

/** Reads the text of a document or of its notes, and counts what else a person sees in it. */
export function readWordText(xml: string, relationships: readonly WordRelationship[], stylesXml?: string) {
  const targets = new Map(relationships.map(({ id, normalizedTarget }) => [id, normalizedTarget]));
  const reader = new WordTextReader(targets, stylesXml ? readWordStyles(stylesXml) : new Map());
  readXml(xml, reader);
  const { pieces, elements, links, pictureIds } = reader;
  return { text: pieces.join("").trim(), elements: { ...elements, hyperlink: links.size }, pictureIds };
}

class WordTextReader implements XmlReader {
  readonly pieces: string[] = [];
  /** By which the document names their files. */
  readonly pictureIds: string[] = [];
  /** The different addresses in each paragraph or cell to which something leads that is shown. */
  readonly links = new Set<string>();
  readonly elements = {
    image: 0,
    table: 0,
    list_item: 0,
    heading_1: 0,
    heading_2: 0,
    heading_3: 0,
    heading_4: 0,
    heading_5: 0,
    heading_6: 0,
  };
  readonly #targets: ReadonlyMap<string, string>;
  readonly #styles: ReadonlyMap<string, ParagraphRole>;
  readonly #paragraphs: ParagraphRole[] = [];
  /** How much had been found where each of the open alternatives begins. */
  readonly #alternatives: number[] = [];
  #tableDepth = 0;
  /** The number of the paragraph or cell in which links count once. */
  #place = 0;
  /** Where the open elements lead that are links. */
  readonly #linkElements: string[] = [];
  /** The instructions of open fields, which may be links as well. */
  #fields: string[] = [];
  /** The large letter at the beginning of a text is a paragraph of its own, but no word. */
  #isDropCap = false;
  /** The link of a drawing, which stands before its pictures. */
  #pictureLink = "";
  /** The depth of an element of which a reader sees nothing. */
  #hiddenDepth = Number.POSITIVE_INFINITY;

  constructor(targets: ReadonlyMap<string, string>, styles: ReadonlyMap<string, ParagraphRole>) {
    this.#targets = targets;
    this.#styles = styles;
  }

  open(name: string, attributes: XmlAttributes, path: readonly string[]): void {
    if (path.length > this.#hiddenDepth) return;
    if (PARTS_BEHIND_SIGNS.has(name)) this.pieces.push(" ");
    switch (name) {
      case "p":
        this.#paragraphs.push({});
        if (this.#tableDepth === 0 && !this.#isDropCap) this.#place += 1;
        this.#isDropCap = false;
        break;
      case "tc":
        if (this.#tableDepth === 1) this.#place += 1;
        break;
      case "pStyle":
      case "outlineLvl":
      case "numId":
        this.#readProperty(name, attributes.val ?? "", path);
        break;
      case "tbl":
        // A table in a cell is a part of the cell's text.
        if (this.#tableDepth === 0) this.elements.table += 1;
        this.#tableDepth += 1;
        // A large letter may stand right before it.
        this.pieces.push("\n");
        break;
      case "framePr":
        if (path.at(-3) === "p") this.#isDropCap = ["drop", "margin"].includes(attributes.dropCap ?? "");
        break;
      case "drawing":
        this.#pictureLink = "";
        break;
      case "hlinkClick":
        this.#pictureLink = this.#addressOf(attributes);
        break;
      case "blip":
        this.#addPicture(attributes.embed, this.#pictureLink);
        break;
      case "imagedata":
        // In an embedded spreadsheet it is only its icon.
        if (!path.includes("object")) this.#addPicture(attributes.id);
        break;
      case "hyperlink":
        this.#linkElements.push(this.#addressOf(attributes));
        break;
      case "fldSimple":
        this.#linkElements.push(addressIn(attributes.instr));
        break;
      case "fldChar":
        if (attributes.fldCharType === "begin") this.#fields.push("");
        else if (attributes.fldCharType === "end") this.#fields.pop();
        break;
      case "tab":
      case "br":
      case "cr":
        if (path.at(-2) === "r") this.#addText(name === "tab" ? "\t" : "\n");
        break;
      case "AlternateContent":
        this.#alternatives.push(this.#found);
        break;
      case "Fallback":
        // It draws the same for older programs.
        if (this.#found > this.#alternatives.at(-1)!) this.#hiddenDepth = path.length;
        break;
      case "moveFrom":
        this.#hiddenDepth = path.length;
    }
  }

  text(text: string, path: readonly string[]): void {
    if (path.length > this.#hiddenDepth) return;
    const name = path.at(-1);
    if (name === "t" || name === "delText") this.#addText(text);
    else if (name === "instrText" && this.#fields.length > 0) this.#fields.push(this.#fields.pop() + text);
  }

  close(name: string, path: readonly string[]): void {
    if (path.length > this.#hiddenDepth) return;
    this.#hiddenDepth = Number.POSITIVE_INFINITY;
    if (name === "p") this.#endParagraph(this.#paragraphs.pop()!);
    else if (name === "tbl") this.#tableDepth -= 1;
    else if (name === "d") this.pieces.push(" ");
    else if (name === "AlternateContent") this.#alternatives.pop();
    else if (name === "hyperlink" || name === "fldSimple") this.#linkElements.pop();
  }

  #addText(text: string): void {
    this.pieces.push(text);
    this.#noteLink();
  }

  #addPicture(id: string | undefined, ownLink = ""): void {
    if (!id) return;
    this.#noteLink(ownLink);
    this.elements.image += 1;
    this.pictureIds.push(id);
  }

  #noteLink(ownLink = ""): void {
    const address =
      ownLink || this.#fields.map(addressIn).findLast(Boolean) || this.#linkElements.findLast(Boolean);
    if (address) this.links.add(`${this.#place} ${address}`);
  }

  #addressOf({ id = "", anchor }: XmlAttributes): string {
    return withAnchor(this.#targets.get(id), anchor);
  }

  get #found(): number {
    return this.pieces.length + this.elements.image;
  }

  /** What a paragraph was before a change is told in the same way, but deeper. */
  #readProperty(name: string, value: string, path: readonly string[]): void {
    const owner = path.at(name === "numId" ? -4 : -3);
    if (owner !== "p") return;
    const role = name === "pStyle" ? this.#styles.get(value) : readParagraphRole(name, value);
    Object.assign(this.#paragraphs.at(-1)!, role);
  }

  #endParagraph({ headingLevel = 0, isListItem }: ParagraphRole): void {
    this.#fields = [];
    if (!this.#isDropCap) this.pieces.push("\n");
    if (this.#tableDepth > 0) return;
    if (headingLevel > 0 && headingLevel <= MAX_HEADING_LEVEL) {
      this.elements[`heading_${headingLevel}` as keyof typeof this.elements] += 1;
    } else if (isListItem && headingLevel === 0) {
      this.elements.list_item += 1;
    }
  }
}
