/*
 * Turns a paragraph element into a node with its text, runs, links, notes and pictures.
 * parseParagraph lets a new ParagraphReader walk the inline elements, which hands links and
 * tracked changes down as a scope but keeps open fields on a stack, because a field may begin in
 * one run and end in another. Properties and style are added afterwards. The list counter and the
 * note register are shared and change as they are used, so paragraphs have to be parsed once and
 * in document order. Text boxes are handed back unread for the caller to parse.
 */
import type {
  WordDiagnostic,
  WordMediaPart,
  WordPackage,
  WordRelationship,
} from "../package/word-package.ts";
import { contentOfWrapper, unwrappedElements } from "../xml/unwrap.ts";
import { childOf, elementsOf, settingOf, textOf, type XmlElement } from "../xml/xml-element.ts";
import { answerIn } from "./form-answer.ts";
import { addressIn, withAnchor } from "./link-address.ts";
import type { NoteRegister } from "./note-register.ts";
import type { ListCounter } from "./numbering.ts";
import { extractRunFormatting, PLAIN } from "./run-formatting.ts";
import { endsPage, extractTextFromElement, formulaText } from "./run-text.ts";
import { outlineLevelOf, type ParagraphStyle } from "./styles.ts";
import { withSymbols } from "./symbol-of.ts";
import type { WordMediaReference, WordParagraphNode, WordRun, WordTextRun } from "./word-document-ast.ts";

/** What the paragraphs of a part refer to. */
export interface ParagraphSurroundings {
  readonly relationships: ReadonlyMap<string, WordRelationship>;
  /**
   * The key is the normalized target of a relationship, not its id.
   */
  readonly media: ReadonlyMap<string, WordMediaPart>;
  readonly styles: ReadonlyMap<string, ParagraphStyle>;
  readonly lists: ListCounter;
  readonly notes: NoteRegister;
  readonly pieces: WordPackage["pieces"];
}

export interface ReadParagraph {
  readonly node: WordParagraphNode;
  /** What stands in boxes that are fixed to it. */
  readonly textBoxes: readonly XmlElement[];
}

/**
 * It is copied on the way down and not changed, so a link or a tracked change ends with its
 * element.
 */
interface Scope {
  readonly url: string;
  readonly trackedChange?: WordTextRun["trackedChange"];
}

/** A field is its instruction, such as to link to a page, and the text that came of it. */
interface OpenField {
  instruction: string;
  /**
   * Empty until the instruction is complete, and afterwards too if that is not a link.
   */
  url: string;
  hasResult: boolean;
  /** Of a form. It stands for the result if there is none. */
  readonly answer: string;
  readonly firstRun: number;
}

const NOTE_KINDS = {
  footnoteReference: "footnote",
  endnoteReference: "endnote",
  commentReference: "comment",
} as const;
/** Where a place begins that has a name. */
export const BOOKMARK = "bookmarkStart";
const NO_DIAGNOSTICS: readonly WordDiagnostic[] = Object.freeze([]);

export function parseParagraph(
  element: XmlElement,
  path: string,
  index: number,
  surroundings: ParagraphSurroundings,
): ReadParagraph {
  const reader = new ParagraphReader(surroundings);
  reader.readInline(element, { url: "" });
  const { runs, diagnostics, textBoxes, bookmarks } = reader;
  const properties = childOf(element, "pPr");
  const styleId = settingOf(properties, "pStyle");
  const style = surroundings.styles.get(styleId);
  const headingLevel = outlineLevelOf(properties) ?? style?.headingLevel;
  // This moves the count of the list on. Numbering of the paragraph's own goes before that of its
  // style.
  const list = surroundings.lists.extractListInfo(childOf(properties, "numPr") ?? style?.numbering);
  const alignment = settingOf(properties, "jc");
  const text = runs.map((run) => run.text).join("");
  // Pictures and notes add no text, yet a paragraph that holds one does not count as empty.
  const node: WordParagraphNode = {
    type: "wordParagraph",
    id: path,
    path,
    index,
    text,
    runs,
    ...(styleId && { styleId }),
    ...(style?.name && { styleName: style.name }),
    ...(headingLevel && { headingLevel }),
    ...(list && { list }),
    ...(alignment && { alignment }),
    ...(bookmarks.length > 0 && { bookmarks }),
    isEmpty: text.trim() === "" && runs.every(({ type }) => type === "text"),
    diagnostics: diagnostics.length > 0 ? diagnostics : NO_DIAGNOSTICS,
  };
  return { node, textBoxes };
}

/** The paragraphs of a web page that stands in the place of an element; none where that is something else. */
export function readPiece(
  { name, attributes: { id = "" } }: XmlElement,
  path: string,
  firstIndex: number,
  { relationships, pieces }: ParagraphSurroundings,
): WordParagraphNode[] {
  const texts = name === "altChunk" && pieces.get(relationships.get(id)?.normalizedTarget ?? "");
  return (texts || []).map((text, position) => {
    // "## Title" gives "##" and so level 2, while the text keeps its signs. Seven signs make no
    // heading.
    const [, marks] = /^(#{1,6}) /.exec(text) ?? [];
    return {
      type: "wordParagraph",
      id: `${path}.${position}`,
      path: `${path}.${position}`,
      index: firstIndex + position,
      text,
      runs: [{ type: "text", text, formatting: PLAIN }],
      ...(marks && { headingLevel: marks.length }),
      isMarkdown: true,
      isEmpty: text === "",
      diagnostics: NO_DIAGNOSTICS,
    };
  });
}

class ParagraphReader {
  readonly runs: WordRun[] = [];
  readonly diagnostics: WordDiagnostic[] = [];
  readonly textBoxes: XmlElement[] = [];
  readonly bookmarks: string[] = [];
  readonly #surroundings: ParagraphSurroundings;
  /**
   * Fields can be nested; the innermost is the last.
   */
  readonly #fields: OpenField[] = [];
  /**
   * Stays set across runs until the next text, which then begins with a line end.
   */
  #isBehindPage = false;

  constructor(surroundings: ParagraphSurroundings) {
    this.#surroundings = surroundings;
  }

  readInline(parent: XmlElement, scope: Scope): void {
    for (const element of elementsOf(parent)) this.#readInlineElement(element, scope);
  }

  #readInlineElement(element: XmlElement, scope: Scope): void {
    const content = contentOfWrapper(element);
    if (content) {
      this.readInline(content, scope);
      return;
    }
    switch (element.name) {
      case "r":
        this.#readRun(element, scope);
        break;
      case "hyperlink":
        this.readInline(element, { ...scope, url: this.#addressOf(element) });
        break;
      case "fldSimple":
        // A field that is not a link leaves its text the link that stands around it.
        this.readInline(element, { ...scope, url: addressIn(element.attributes.instr) || scope.url });
        break;
      case BOOKMARK:
        if (element.attributes.name) this.bookmarks.push(element.attributes.name);
        break;
      case "ins":
        // The scope is spread last here but first for "del", so text that is both inserted and
        // deleted counts as deleted, whichever element is the outer one.
        this.#readChange(element, { trackedChange: "inserted", ...scope }, "insert", "insertion");
        break;
      case "del":
        this.#readChange(element, { ...scope, trackedChange: "deleted" }, "delete", "deletion");
        break;
      case "oMath":
      case "oMathPara":
        this.#addText(formulaText(element), extractRunFormatting(element, scope.url), scope);
    }
  }

  #readChange(element: XmlElement, scope: Scope, code: string, name: string): void {
    this.readInline(element, scope);
    const message = `Tracked ${name} text was preserved as editor content`;
    this.diagnostics.push({ severity: "info", code: `tracked_${code}_preserved`, message });
  }

  #readRun(run: XmlElement, scope: Scope): void {
    const isDeleted = scope.trackedChange === "deleted";
    let text = "";
    // Closes the text gathered so far as a run of its own, and returns the formatting for a note
    // or picture that follows.
    const flush = () => {
      // The innermost field with an address wins over the links around the run.
      const url = this.#fields.findLast((field) => field.url)?.url ?? scope.url;
      const formatting = extractRunFormatting(run, url);
      const words = withSymbols(text, formatting.fontFamily);
      this.#addText(words, isDeleted ? { ...formatting, strikethrough: true } : formatting, scope);
      text = "";
      return formatting;
    };
    const drawings: XmlElement[] = [];
    for (const element of unwrappedElements(run)) {
      const { name, attributes } = element;
      if (name === "fldChar") {
        // The text so far belongs to the fields as they stood before this sign. Flushed later, it
        // could get the wrong link, and a field's end would miss it when comparing the number of
        // runs.
        flush();
        text = this.#followField(element);
      } else if (endsPage(element)) {
        flush();
        // A break with no text before it adds no line end. The flush has to come first, since
        // #addText clears this mark.
        this.#isBehindPage = this.runs.some((before) => before.text !== "");
      } else if (name === "instrText" && this.#fields.length > 0) {
        // An instruction may be spread over several elements and runs, so its parts are joined.
        this.#fields.at(-1)!.instruction += textOf(element);
      } else if (Object.hasOwn(NOTE_KINDS, name)) {
        // The words before the reference have to become a run first, or the note would stand ahead
        // of them.
        const formatting = flush();
        const note = this.#surroundings.notes.refer(
          NOTE_KINDS[name as keyof typeof NOTE_KINDS],
          attributes.id,
        );
        if (note)
          this.runs.push({
            type: "note",
            text: "",
            formatting,
            note: { path: note.path, label: note.label },
          });
      } else if (this.#fields.every(({ hasResult }) => hasResult)) {
        // Reached only when no open field is still at its instruction, so what stands inside an
        // instruction is not shown.
        text += extractTextFromElement(element, isDeleted);
        drawings.push(element);
      }
    }
    const formatting = flush();
    // Pictures are looked for after the last flush and therefore follow all text of their run.
    for (const drawing of drawings) this.#readDrawing(drawing, formatting);
  }

  #addText(text: string, formatting: WordTextRun["formatting"], { trackedChange }: Scope): void {
    // Leaving before the mark is cleared lets a line end wait for the next real text.
    if (!text) return;
    const { url } = formatting;
    const lineEnd = this.#isBehindPage ? "\n" : "";
    this.#isBehindPage = false;
    this.runs.push({
      type: "text",
      text: lineEnd + text,
      formatting,
      ...(url && { url }),
      ...(trackedChange && { trackedChange }),
    });
  }

  /** Gives the answer of a form that ends here. */
  #followField(element: XmlElement): string {
    // Read before the stack changes: the enclosing field on "begin", the one that closes on "end".
    const field = this.#fields.at(-1);
    const type = element.attributes.fldCharType;
    if (type === "begin") {
      const begun = { instruction: "", url: "", hasResult: false, firstRun: this.runs.length };
      this.#fields.push({ ...begun, answer: answerIn(element) });
    } else if (type === "end") {
      this.#fields.pop();
      // A field that began at 3 runs and ends at 3 has shown nothing, so its answer stands in.
      // With 4 runs it has a result and gives "". An end without a beginning gives "" as well.
      return field?.firstRun === this.runs.length ? field.answer : "";
    } else if (field) Object.assign(field, { hasResult: true, url: addressIn(field.instruction) });
    return "";
  }

  #readDrawing(element: XmlElement, outer: WordTextRun["formatting"]): void {
    if (element.name === "txbxContent") {
      // Its content is not searched here, as it becomes paragraphs of its own.
      this.textBoxes.push(element);
      return;
    }
    // A link found on the way down holds for the pictures beneath, unless one of them has its own.
    const url = this.#addressOf(linkOfDrawing(element));
    const formatting = url ? { ...outer, url } : outer;
    if (element.name === "blip") {
      const media = this.#mediaReferenceOf(element);
      if (media) this.runs.push({ type: "media", text: "", formatting, media });
      return;
    }
    for (const child of elementsOf(contentOfWrapper(element) ?? element))
      this.#readDrawing(child, formatting);
  }

  #mediaReferenceOf({ attributes: { embed, link } }: XmlElement): WordMediaReference | undefined {
    const relationshipId = embed || link;
    if (!relationshipId) return undefined;
    // The way to a picture has two steps, from the id to a target and from the target to a part.
    // If either fails, there is a warning and no run.
    const target = this.#surroundings.relationships.get(relationshipId)?.normalizedTarget;
    if (target === undefined) {
      const message = `Media relationship is missing from document relationships: ${relationshipId}`;
      this.#warn("media_relationship_unresolved", message, { relationshipId });
      return undefined;
    }
    const part = this.#surroundings.media.get(target);
    if (!part) {
      const message = `Media relationship target is not present: ${target}`;
      this.#warn("media_part_unresolved", message, { partPath: target, relationshipId });
      return undefined;
    }
    const { path: partPath, assetUri, originalName: filename, mimeType, sha256 } = part;
    return { relationshipId, partPath, assetUri, filename, mimeType, sha256 };
  }

  #warn(code: string, message: string, details: WordDiagnostic["details"]): void {
    this.diagnostics.push({ severity: "warning", code, message, ...(details && { details }) });
  }

  /**
   * A link with only the anchor "part2" gives "#part2", and one with neither id nor anchor
   * normally gives "".
   */
  #addressOf(link: XmlElement | undefined): string {
    const { id = "", anchor } = link?.attributes ?? {};
    return withAnchor(this.#surroundings.relationships.get(id)?.normalizedTarget, anchor);
  }
}

/** A drawing, or one of the pictures in it, tells its link beside its name. */
function linkOfDrawing(element: XmlElement): XmlElement | undefined {
  const names = childOf(element, "docPr") ?? childOf(childOf(element, "nvPicPr"), "cNvPr");
  return childOf(names, "hlinkClick");
}
