/*
 * Turns a parsed Word document into a tree of blocks: the document at the root, below it
 * paragraphs, tables and notes, and below a table its rows and cells. The blocks come from a
 * generator, parents before their children, and can be taken one at a time or all at once. Before
 * the first block is made, the constructor maps the bookmarks to block names, because a link may
 * point forward. The methods for the kinds of nodes fill a draft, and one shared step turns it
 * into the block, its metadata and its resources.
 */
import { posix } from "node:path";
import type { UnreadParts } from "../../../../../../../shared/reading/unread-parts.ts";
import type { BlockMetadata } from "../../../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { ResourceReference } from "../../../framework/resource-reference.ts";
import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import type { PropertyFlags } from "../../../shared/vocabulary/property-flags.ts";
import { DocumentShapes } from "../../../shared/vocabulary/shapes.ts";
import type {
  WordDocumentAst,
  WordNoteNode,
  WordParagraphNode,
  WordRun,
  WordTableNode,
} from "../model/word-document-ast.ts";
import type { WordMediaResources } from "../package/extract-word-media-resources.ts";
import { compactWordFragment, summarizeDiagnostics } from "./compact-word.ts";
import {
  paragraphComponentEntities,
  propertyFlagsForRuns,
  resourceReferencesForParagraph,
} from "./word-components.ts";
import {
  createDocumentEntity,
  createNoteEntity,
  createParagraphEntity,
  createTableCellEntity,
  createTableEntity,
  createTableRowEntity,
} from "./word-entities.ts";
import { type WordNodeKind, wordNodeSourceUid, wordRootSourceUid } from "./word-source-uids.ts";

/**
 * Also handed to compactWordFragment, which takes the document id and the media from it.
 */
export interface WordBlockifyOptions {
  /** The names of all blocks are made of it. It is safe in an address. */
  readonly documentId: string;
  /**
   * The title of the root block when the document's own title is missing or blank.
   */
  readonly displayName: string;
  readonly filePath: string;
  /**
   * Both dates go unchanged into each block, as Word nodes bring none of their own here.
   */
  readonly createdAt: Date;
  readonly modifiedAt: Date;
  readonly media: WordMediaResources;
}

/**
 * The resources travel beside the block and are tied to it by its name.
 */
export interface WordBlock {
  readonly block: PluginBlockOutput;
  readonly resources: readonly ResourceReference[];
}

/**
 * What the kinds of blocks differ in; #create adds what they have in common.
 */
interface BlockDraft {
  readonly node: Parameters<typeof compactWordFragment>[0];
  readonly uid: string;
  /**
   * Null marks the root, which alone becomes boundary and entry of the tree.
   */
  readonly container: string | null;
  /**
   * The place among the blocks of the same container: rows and cells use their own index, the root
   * has -1.
   */
  readonly sequence: number;
  readonly content: string;
  readonly entity: BlockMetadata["entity"];
  readonly shape: readonly string[];
  readonly propertyFlags: PropertyFlags;
  readonly blockType: string;
  /** The paragraphs for which the block stands. */
  readonly paragraphs?: readonly WordParagraphNode[];
  readonly isMarkdown?: boolean | undefined;
  /** By which the window draws it. */
  readonly look?: { readonly blockType: string; readonly depth?: number; readonly gapBefore?: boolean };
}

/** Cuts a document into its paragraphs and tables. */
export function blockifyWordDocument(ast: WordDocumentAst, options: WordBlockifyOptions) {
  // Holds all blocks at once; streamWordBlocks avoids that.
  const all = [...new WordBlockifier(ast, options).blocks()];
  return {
    blocks: all.map(({ block }) => block),
    resources: all.flatMap(({ resources }) => resources),
    ...countWordNodes(ast),
  };
}

/** Its name for other importers. */
export const blockifyParsedWordDocument = blockifyWordDocument;

/** The same one block at a time: those of a large document need many times its room. */
export function streamWordBlocks(ast: WordDocumentAst, options: WordBlockifyOptions): Iterable<WordBlock> {
  // The bookmarks are collected right away, but a block is built only when the caller asks for it.
  return new WordBlockifier(ast, options).blocks();
}

/**
 * Counts the top level of the body alone: paragraphs in cells and notes are left out, and so are
 * unsupported nodes.
 */
export const countWordNodes = ({ body }: WordDocumentAst) => ({
  paragraphCount: body.filter(({ type }) => type === "wordParagraph").length,
  tableCount: body.filter(({ type }) => type === "wordTable").length,
});

class WordBlockifier {
  readonly #ast: WordDocumentAst;
  readonly #options: WordBlockifyOptions;
  readonly #rootUid: string;
  /** Links lead also to what comes later. */
  readonly #uidsByBookmark: ReadonlyMap<string, string>;
  /** Of the whole document: most of its blocks have nothing to add. */
  readonly #diagnosticsSummary: ReturnType<typeof summarizeDiagnostics>;

  /**
   * The order matters: #findBookmarks names blocks through #options and walks #ast, so both must
   * be set before it runs.
   */
  constructor(ast: WordDocumentAst, options: WordBlockifyOptions) {
    this.#ast = ast;
    this.#options = options;
    this.#rootUid = wordRootSourceUid(options.documentId);
    this.#diagnosticsSummary = summarizeDiagnostics(ast.diagnostics);
    // If a bookmark name occurs twice, the later place wins.
    this.#uidsByBookmark = new Map(this.#findBookmarks());
  }

  /**
   * Yields the root, then the body in its order, then the notes.
   */
  *blocks(): Generator<WordBlock> {
    yield this.#blockifyRoot();
    const counts = { wordParagraph: 0, wordTable: 0 };
    let isInList = false;
    for (const node of this.#ast.body) {
      // Such a node takes no number and leaves isInList as it was, so list items on both sides of
      // it still stand together.
      if (node.type === "wordUnsupported") continue;
      // The numbers of paragraphs that have joined the next ones stay free.
      counts[node.type] = node.index;
      // The sum gives one numbering for paragraphs and tables. Take paragraphs 0 and 1, table 0,
      // then paragraph 3, which has taken in number 2: they get 0, 1, 2 and 4, and 3 stays free.
      const sequence = counts.wordParagraph + counts.wordTable;
      if (node.type === "wordTable") yield* this.#blockifyTable(node, sequence);
      else yield this.#blockifyParagraph(node, sequence, isInList);
      // A numbered heading does not open a list, so an item after it keeps its gap.
      isInList = node.type === "wordParagraph" && node.list !== undefined && !node.headingLevel;
      counts[node.type] += 1;
    }
    // Notes go on after the last body node; in the example above the first one gets 5.
    let sequence = counts.wordParagraph + counts.wordTable;
    for (const note of this.#ast.notes) {
      yield this.#blockifyNote(note, sequence);
      sequence += 1;
    }
  }

  /**
   * Pairs each bookmark with the block that will hold it. The names must be made with the same
   * path and kind as the blocks themselves, or links would lead nowhere.
   */
  *#findBookmarks(): Generator<[name: string, uid: string]> {
    const find = function* (
      paragraphs: readonly WordParagraphNode[],
      uid: string,
    ): Generator<[string, string]> {
      for (const { bookmarks = [] } of paragraphs) for (const name of bookmarks) yield [name, uid];
    };
    for (const node of this.#ast.body) {
      if (node.type === "wordParagraph") yield* find([node], this.#uidOf(node, "paragraph"));
      if (node.type !== "wordTable") continue;
      // Paragraphs in a cell have no blocks of their own, so their bookmarks lead to the cell.
      for (const cell of node.rows.flatMap(({ cells }) => cells)) {
        yield* find(cell.paragraphs, this.#uidOf(cell, "cell"));
      }
    }
    for (const note of this.#ast.notes) yield* find(note.paragraphs, this.#uidOf(note, "note"));
  }

  #blockifyRoot(): WordBlock {
    const { displayName, filePath } = this.#options;
    const { metadata, body } = this.#ast;
    // A title of blanks is trimmed to nothing and gives way to the display name.
    const title = metadata.title?.trim() || displayName;
    const paragraphs = body.flatMap((node) => (node.type === "wordParagraph" ? node : []));
    // Looks at the style names of body paragraphs only, not at those within tables.
    const hasCodeBlock = paragraphs.some(({ styleName }) => styleName?.toLowerCase().includes("code"));
    // Unsupported nodes yield no runs, and the runs of notes are not included.
    const runs = body.flatMap((node) => (node.type === "wordTable" ? runsIn(node.rows) : runsOf(node)));
    // The draft names no paragraphs, so the root gets no components or resources; those belong to
    // the blocks below. Its -1 puts it before the first body node at 0.
    return this.#create({
      node: this.#ast,
      uid: this.#rootUid,
      container: null,
      sequence: -1,
      content: title,
      entity: createDocumentEntity(this.#ast, title, filePath),
      shape: DocumentShapes.container.file(),
      propertyFlags: { ...propertyFlagsForRuns(runs), hasCodeBlock },
      blockType: "document",
    });
  }

  #blockifyParagraph(node: WordParagraphNode, sequence: number, isInList: boolean): WordBlock {
    const { text: content, runs, headingLevel, list, isMarkdown } = node;
    // A heading level wins over a list: a numbered heading of level 2 is drawn as a heading with
    // depth 2, not as an item.
    const isItem = !headingLevel && list !== undefined;
    // The depth of an item is its list level, and level 0 is kept, since the spread tests the item
    // and not the number. The gap is switched off only for an item that directly follows another.
    return this.#create({
      node,
      uid: this.#uidOf(node, "paragraph"),
      container: this.#rootUid,
      sequence,
      content,
      entity: createParagraphEntity(node, sequence),
      shape: DocumentShapes.item.paragraph(),
      propertyFlags: propertyFlagsForRuns(runs),
      blockType: "paragraph",
      isMarkdown,
      paragraphs: [node],
      look: {
        blockType: headingLevel ? "heading" : isItem ? "listItem" : "paragraph",
        ...(headingLevel ? { depth: headingLevel } : isItem && { depth: list.level }),
        ...(isItem && isInList && { gapBefore: false }),
      },
    });
  }

  /**
   * The text of a cell turns up in the table, the row and the cell block, but links and pictures
   * are attached to the cell alone, because only its draft names paragraphs.
   */
  *#blockifyTable(table: WordTableNode, sequence: number): Generator<WordBlock> {
    const { rows, text } = table;
    const tableUid = this.#uidOf(table, "table");
    const shape = DocumentShapes.item.paragraph();
    // A table without text still gets readable content, such as "[Table: 3 rows]". hasAttachments
    // comes after the spread so that it overrides what the runs say.
    yield this.#create({
      node: table,
      uid: tableUid,
      container: this.#rootUid,
      sequence,
      shape,
      blockType: "table",
      content: text || `[Table: ${rows.length} rows]`,
      entity: createTableEntity(table, sequence),
      propertyFlags: { ...propertyFlagsForRuns(runsIn(rows)), hasAttachments: false },
      look: { blockType: "table" },
    });
    for (const row of rows) {
      const rowUid = this.#uidOf(row, "row");
      // The tabs keep the columns apart, and an empty cell still leaves its place between them.
      yield this.#create({
        node: row,
        uid: rowUid,
        container: tableUid,
        sequence: row.rowIndex,
        shape,
        blockType: "table-row",
        content: row.cells.map((cell) => cell.text).join("\t"),
        entity: createTableRowEntity(row),
        propertyFlags: { ...propertyFlagsForRuns(runsIn([row])), hasAttachments: false },
      });
      for (const cell of row.cells) {
        const { cellIndex, paragraphs } = cell;
        // Passing the paragraphs is what gives the cell its components and resources.
        yield this.#create({
          node: cell,
          uid: this.#uidOf(cell, "cell"),
          container: rowUid,
          sequence: cellIndex,
          paragraphs,
          content: cell.text,
          entity: createTableCellEntity(cell),
          shape: DocumentShapes.item.tableCell(),
          propertyFlags: propertyFlagsForRuns(paragraphs.flatMap(({ runs }) => runs)),
          blockType: "table-cell",
        });
      }
    }
  }

  /**
   * Notes hang from the root, not from the paragraph that refers to them. The kind of the note
   * serves as block type.
   */
  #blockifyNote(node: WordNoteNode, sequence: number): WordBlock {
    const { text: content, paragraphs, kind } = node;
    return this.#create({
      node,
      uid: this.#uidOf(node, "note"),
      container: this.#rootUid,
      sequence,
      content,
      paragraphs,
      entity: createNoteEntity(node, sequence),
      shape: DocumentShapes.item.paragraph(),
      propertyFlags: propertyFlagsForRuns(paragraphs.flatMap(({ runs }) => runs)),
      blockType: kind,
    });
  }

  /**
   * compactRun builds the names of notes with the same function and the kind "note", so a
   * reference in a text matches the block made here.
   */
  #uidOf({ path }: { readonly path: string }, kind: WordNodeKind): string {
    return wordNodeSourceUid(this.#options.documentId, path, kind);
  }

  #create(draft: BlockDraft): WordBlock {
    const { uid, content, container, sequence, paragraphs = [] } = draft;
    const { createdAt, modifiedAt, media } = this.#options;
    // The bookmark map is passed along so that links within the document can be turned into block
    // names.
    const components = paragraphs.flatMap((paragraph) =>
      paragraphComponentEntities(paragraph, media, this.#uidsByBookmark),
    );
    const isRoot = container === null;
    return {
      block: {
        source_uid: uid,
        content,
        ctime: createdAt,
        mtime: modifiedAt,
        structure_type: "tree",
        is_boundary: isRoot,
        is_entry: isRoot,
        container,
        sequence,
        metadata: this.#createMetadata(draft, components),
      },
      resources: paragraphs.flatMap((paragraph) => resourceReferencesForParagraph(paragraph, uid, media)),
    };
  }

  #createMetadata(draft: BlockDraft, components: readonly ComponentEntity[]): BlockMetadata {
    const { entity, shape, propertyFlags, node, blockType, isMarkdown, look } = draft;
    // Added to the root only, and only if the document has such a part.
    const unreadParts: UnreadParts = { hasUnknownPart: true };
    // A false condition spreads nothing, so optional keys are absent rather than undefined. The
    // look is spread last and puts its own blockType, depth and gap at the top level, apart from
    // the blockType in processed_data.
    return {
      entity,
      shape: [...shape],
      propertyFlags,
      original: this.#createOriginal(node),
      ...(components.length > 0 && { component_entities: components }),
      processed_data: { datasource: "word", blockType, ...(isMarkdown && { parserDatasource: "markdown" }) },
      ...(node === this.#ast && this.#ast.hasUnknownPart && { unreadParts }),
      ...look,
    } as BlockMetadata;
  }

  #createOriginal(node: BlockDraft["node"]): BlockMetadata["original"] {
    const { filePath: filepath } = this.#options;
    const { packageSummary, diagnostics } = this.#ast;
    // The root is excluded because its diagnostics are those of the document and would be counted
    // twice. Nodes without the field count as having none.
    const ownDiagnostics = node !== this.#ast && "diagnostics" in node ? node.diagnostics : [];
    // Backslashes become slashes for the file name alone, as the posix function does not split at
    // them: "C:\docs\a.docx" gives "a.docx". A block with diagnostics of its own gets a new
    // summary, the others share one object.
    return {
      source: "word-ooxml",
      filename: posix.basename(filepath.replaceAll("\\", "/")),
      filepath,
      packageSummary,
      diagnosticsSummary:
        ownDiagnostics.length > 0
          ? summarizeDiagnostics([...diagnostics, ...ownDiagnostics])
          : this.#diagnosticsSummary,
      wordAst: compactWordFragment(node, this.#options),
    };
  }
}

/**
 * The check is made on the object itself because unsupported body nodes have no runs.
 */
const runsOf = (node: object): readonly WordRun[] => ("runs" in node ? (node as WordParagraphNode).runs : []);

const runsIn = (rows: WordTableNode["rows"]): WordRun[] =>
  rows.flatMap(({ cells }) => cells.flatMap(({ paragraphs }) => paragraphs.flatMap(({ runs }) => runs)));
