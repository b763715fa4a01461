/*
 * Turns body elements into paragraph, table and unsupported nodes. BodyReader takes them one by
 * one through read and holds back drop caps and loose bookmarks until the paragraph they belong to
 * arrives, so end has to be called after the last element. Tables go down through rows and cells
 * to readParagraphs, which flattens whatever a cell holds into one list. Both ways share the
 * surroundings, whose list counts and note labels depend on the order of reading.
 */
import { contentOfWrapper, unwrappedElements } from "../xml/unwrap.ts";
import { childOf, elementsOf, settingOf, type XmlElement } from "../xml/xml-element.ts";
import { isDropCap, joinDropCap, withDropCaps } from "./drop-cap.ts";
import { wholeNumber } from "./numbering.ts";
import { BOOKMARK, type ParagraphSurroundings, parseParagraph, readPiece } from "./paragraph-reader.ts";
import type {
  WordBodyNode,
  WordParagraphNode,
  WordTableCellNode,
  WordTableNode,
  WordTableRowNode,
} from "./word-document-ast.ts";

const NOTHING: readonly never[] = Object.freeze([]);
/** They tell how what stands around them looks. */
const PROPERTIES: readonly string[] = ["sectPr", "customXmlPr"];

/** A paragraph that waits for the one whose word it begins. */
interface DropCap {
  readonly element: XmlElement;
  readonly path: string;
}

/** Turns the elements of a body, one after the other, into nodes. */
export class BodyReader {
  readonly nodes: WordBodyNode[] = [];
  readonly #surroundings: ParagraphSurroundings;
  /**
   * The index for the next paragraph. Tables have a count of their own.
   */
  #paragraphs = 0;
  #tables = 0;
  #dropCap: DropCap | undefined;
  /** They stand between two paragraphs, and lead to the second. */
  #bookmarks: XmlElement[] = [];

  constructor(surroundings: ParagraphSurroundings) {
    this.#surroundings = surroundings;
  }

  read(element: XmlElement, path: string): void {
    const content = contentOfWrapper(element);
    if (content) this.#readAll(content, path);
    else if (element.name === "p") this.#readParagraph(this.#withBookmarks(element), path);
    else if (element.name === "tbl") this.#readTable(element, path);
    else if (!PROPERTIES.includes(element.name)) this.#readOther(element, path);
    // Outside the chain above, so that a bookmark is also kept for the next paragraph.
    if (element.name === BOOKMARK) this.#bookmarks.push(element);
  }

  /** To be called behind the last element. */
  end(): void {
    if (!this.#dropCap) return;
    const { element, path } = this.#dropCap;
    // Cleared first, because #addParagraph calls this method again for text boxes and would
    // otherwise add the same drop cap without end.
    this.#dropCap = undefined;
    this.#addParagraph(element, path);
  }

  #readAll(parent: XmlElement, path: string): void {
    // Children that yield no node are counted too, so a path tells the place in the document: the
    // third child of "4" is "4.2".
    let position = 0;
    for (const element of elementsOf(parent)) {
      this.read(element, `${path}.${position}`);
      position += 1;
    }
  }

  #withBookmarks(paragraph: XmlElement): XmlElement {
    if (this.#bookmarks.length === 0) return paragraph;
    // They go in front as children, where the paragraph reader finds them like its own. The
    // paragraph is copied, not changed.
    const children = [...this.#bookmarks, ...paragraph.children];
    this.#bookmarks = [];
    return { ...paragraph, children };
  }

  #readParagraph(element: XmlElement, path: string): void {
    const dropCap = this.#dropCap;
    // Its number stays free, so that all behind it keep theirs.
    if (dropCap) this.#paragraphs += 1;
    // If a drop cap waits at index 4, the joined paragraph gets index 5 and the path of its second
    // part.
    const whole = dropCap ? joinDropCap(dropCap.element, element) : element;
    // The new element decides, so several drop caps in a row gather until an ordinary paragraph
    // comes.
    this.#dropCap = isDropCap(element) ? { element: whole, path } : undefined;
    if (!this.#dropCap) this.#addParagraph(whole, path);
  }

  #addParagraph(element: XmlElement, path: string): void {
    const { node, textBoxes } = parseParagraph(element, path, this.#paragraphs, this.#surroundings);
    // Where there is only a box, an empty line would stand above it.
    if (!node.isEmpty || textBoxes.length === 0) {
      this.nodes.push(node);
      this.#paragraphs += 1;
    }
    for (const [position, box] of textBoxes.entries()) {
      this.#readAll(box, `${path}.box${position}`);
      // A drop cap at the end of a box must not join the text outside it.
      this.end();
    }
  }

  #readTable(element: XmlElement, path: string): void {
    // A drop cap still waiting has to stand before the table.
    this.end();
    this.nodes.push(parseTable(element, path, this.#tables, this.#surroundings));
    this.#tables += 1;
  }

  #readOther(element: XmlElement, path: string): void {
    const { name } = element;
    // The page brings paragraphs of its own, so a waiting drop cap goes before them. Other
    // elements here leave it waiting for its word.
    if (name === "altChunk") this.end();
    const paragraphs = readPiece(element, path, this.#paragraphs, this.#surroundings);
    if (paragraphs.length > 0) {
      this.nodes.push(...paragraphs);
      this.#paragraphs += paragraphs.length;
      return;
    }
    const message = `Unsupported Word body child inventoried but not blockified: ${name}`;
    const diagnostics = [{ severity: "info", code: "unsupported_body_child", message } as const];
    // The element leaves a trace with its name, though its content is not read.
    this.nodes.push({ type: "wordUnsupported", id: path, path, name, diagnostics });
  }
}

function parseTable(
  table: XmlElement,
  path: string,
  index: number,
  surroundings: ParagraphSurroundings,
): WordTableNode {
  const rows = named(table, "tr").map((row, rowIndex): WordTableRowNode => {
    const rowPath = `${path}.r${rowIndex}`;
    const cells = named(row, "tc").map((cell, cellIndex) =>
      parseTableCell(cell, { path: `${rowPath}.c${cellIndex}`, rowIndex, cellIndex }, surroundings),
    );
    // The header is told by its look: it is the first row, and each cell has some bold text. One
    // empty cell is enough to rule it out. The length is checked because every is true for an
    // empty row.
    const isHeaderRow = rowIndex === 0 && cells.length > 0 && cells.every(isBold);
    return { type: "wordTableRow", id: rowPath, path: rowPath, rowIndex, cells, isHeaderRow };
  });
  const text = rows.map(({ cells }) => cells.map((cell) => cell.text).join("\t")).join("\n");
  return { type: "wordTable", id: path, path, index, rows, text, diagnostics: NOTHING };
}

function parseTableCell(
  cell: XmlElement,
  place: Pick<WordTableCellNode, "path" | "rowIndex" | "cellIndex">,
  surroundings: ParagraphSurroundings,
): WordTableCellNode {
  const paragraphs = readParagraphs(cell, place.path, surroundings);
  // A missing or unreadable span counts as 1, and only a larger one is written to the node.
  const colSpan = wholeNumber(settingOf(childOf(cell, "tcPr"), "gridSpan")) ?? 1;
  return {
    type: "wordTableCell",
    id: place.path,
    ...place,
    paragraphs,
    text: paragraphs.map(({ text }) => text).join("\n"),
    ...(colSpan > 1 && { colSpan }),
  };
}

/** All paragraphs in an element, those in its tables and boxes included. */
export function readParagraphs(
  parent: XmlElement,
  path: string,
  surroundings: ParagraphSurroundings,
): WordParagraphNode[] {
  const paragraphs: WordParagraphNode[] = [];
  const readAll = (container: XmlElement): void => {
    for (const element of withDropCaps(unwrappedElements(container))) {
      // Nested tables add to the same list, so indexes and paths keep counting and stay unique
      // within the cell.
      if (["tbl", "tr", "tc"].includes(element.name)) readAll(element);
      paragraphs.push(
        ...readPiece(element, `${path}.p${paragraphs.length}`, paragraphs.length, surroundings),
      );
      if (element.name !== "p") continue;
      const index = paragraphs.length;
      const { node, textBoxes } = parseParagraph(element, `${path}.p${index}`, index, surroundings);
      // Added before its boxes are read, so that their paragraphs follow it. Unlike in the body,
      // an empty paragraph with a box is kept.
      paragraphs.push(node);
      textBoxes.forEach(readAll);
    }
  };
  readAll(parent);
  return paragraphs;
}

const named = (parent: XmlElement, name: string): XmlElement[] =>
  [...unwrappedElements(parent)].filter((element) => element.name === name);

/**
 * A single bold run is enough, even if the rest of the cell is plain.
 */
const isBold = ({ paragraphs }: WordTableCellNode): boolean =>
  paragraphs.some(({ runs }) => runs.some(({ type, formatting }) => type === "text" && formatting.bold));
