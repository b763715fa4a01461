import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import { type BlockDates, firstValidDate } from "../../readwise-dates.ts";
import type { PartialUpdate } from "../partial-update.ts";
import type { V3Document } from "../readwise-api-records.ts";
import { v3DocumentUid, v3HighlightUid, v3NoteUid } from "../source-uids.ts";
import { blockifyHtmlContent } from "./content/blockify-html-content.ts";
import type { ChildrenByParentId } from "./partition-documents.ts";
import type { StagedDocument } from "./staged-documents.ts";
import { datesOf, deriveDocumentDateRange } from "./v3-dates.ts";
import {
  curateV3Original,
  extractV3CitationEntity,
  extractV3HighlightEntity,
  extractV3NoteEntity,
  textOfHighlight,
  textOfNote,
} from "./v3-entities.ts";

type Blocks = Generator<PluginBlockOutput>;

interface Place {
  readonly container: string | null;
  readonly sequence: number;
}

const ROOT: Place = { container: null, sequence: 0 };
const UNTITLED = "[Untitled]";

/** Makes the tree again that the service has given as one flat list. */
export class V3BlockBuilder {
  readonly #read: (document: StagedDocument) => V3Document;
  readonly #update: PartialUpdate | undefined;

  constructor(read: (document: StagedDocument) => V3Document, update?: PartialUpdate) {
    this.#read = read;
    this.#update = update;
  }

  *buildV3Blocks(
    rootDocuments: readonly StagedDocument[],
    childrenByParentId: ChildrenByParentId,
    orphanedDocuments: readonly StagedDocument[],
  ): Blocks {
    for (const document of rootDocuments) yield* this.buildDocumentTree(document, childrenByParentId);
    for (const document of orphanedDocuments) yield* this.buildOrphanBlock(document, childrenByParentId);
  }

  *buildDocumentTree(staged: StagedDocument, children: ChildrenByParentId, place = ROOT): Blocks {
    const document = this.#read(staged);
    const html = document.html_content?.trim() ? document.html_content : "";
    const dates = deriveDocumentDateRange(staged, children);
    const uid = v3DocumentUid(document.id);
    const text = (html ? document.title : document.summary || document.title) || UNTITLED;
    yield {
      source_uid: uid,
      content: text,
      ...dates,
      ...place,
      structure_type: "sequence",
      is_boundary: true,
      is_entry: true,
      metadata: { ...extractV3CitationEntity(document), ...describeOrigin(document, "citation") },
    };
    let sequence = 1;
    const article = { documentUid: uid, documentId: document.id, firstSequence: sequence, ...dates };
    for (const block of html ? blockifyHtmlContent(html, article) : []) {
      yield block;
      sequence = block.sequence + 1;
    }
    yield* this.buildChildren(uid, document.id, children, sequence);
  }

  *buildChildren(
    container: string,
    parentId: string,
    children: ChildrenByParentId,
    firstSequence: number,
  ): Blocks {
    for (const [index, child] of (children.get(parentId) ?? []).entries()) {
      yield* this.#buildChild(child, container, firstSequence + index, children);
    }
  }

  *buildHighlightBlock(
    staged: StagedDocument,
    container: string | null,
    sequence: number,
    children: ChildrenByParentId,
    dates: BlockDates = datesOf(staged),
  ): Blocks {
    const highlight = this.#read(staged);
    const uid = v3HighlightUid(highlight.id);
    const notes = children.get(highlight.id) ?? [];
    const hasNotes = notes.length > 0 || this.#update?.hasChildren(uid) === true;
    yield {
      source_uid: uid,
      content: textOfHighlight(highlight) || UNTITLED,
      ...dates,
      container,
      sequence,
      structure_type: "sequence",
      is_boundary: container === null,
      is_entry: container === null,
      metadata: {
        ...extractV3HighlightEntity(highlight, hasNotes),
        ...describeOrigin(highlight, "highlight"),
      },
    };
    for (const [index, note] of notes.entries()) yield this.buildNoteBlock(note, uid, index + 1);
  }

  buildNoteBlock(
    staged: StagedDocument,
    container: string | null,
    sequence: number,
    dates: BlockDates = datesOf(staged),
  ): PluginBlockOutput {
    const note = this.#read(staged);
    return {
      source_uid: v3NoteUid(note.id),
      content: textOfNote(note) || UNTITLED,
      ...dates,
      container,
      sequence,
      structure_type: "sequence",
      is_boundary: container === null,
      is_entry: container === null,
      metadata: { ...extractV3NoteEntity(note), ...describeOrigin(note, "note") },
    };
  }

  /** Of what came without its parent: when only changes are fetched, the datastore may have that. */
  *buildOrphanBlock(document: StagedDocument, children: ChildrenByParentId): Blocks {
    const parentId = document.parent_id!;
    const parentUid = [v3DocumentUid(parentId), v3HighlightUid(parentId)].find((uid) =>
      this.#update?.has(uid),
    );
    if (parentUid) {
      yield* this.#buildChild(document, parentUid, 1, children);
      return;
    }
    const [first, ...others] = this.#buildLoneTree(document, children);
    yield markOrphan(first!, parentId);
    yield* others;
  }

  *#buildLoneTree(document: StagedDocument, children: ChildrenByParentId): Blocks {
    const { category, created_at, updated_at } = document;
    const dates = { ctime: firstValidDate(created_at), mtime: firstValidDate(updated_at) };
    if (category === "highlight") yield* this.buildHighlightBlock(document, null, 0, children, dates);
    else if (category === "note") yield this.buildNoteBlock(document, null, 0, dates);
    else yield* this.buildDocumentTree(document, children);
  }

  *#buildChild(
    child: StagedDocument,
    container: string,
    sequence: number,
    children: ChildrenByParentId,
  ): Blocks {
    if (child.category === "highlight") yield* this.buildHighlightBlock(child, container, sequence, children);
    else if (child.category === "note") yield this.buildNoteBlock(child, container, sequence);
    else yield* this.buildDocumentTree(child, children, { container, sequence });
  }
}

const describeOrigin = (document: V3Document, blockType: "citation" | "highlight" | "note") => ({
  original: curateV3Original(document),
  processed_data: { blockType, datasource: "readwise-reader", apiVersion: "v3" },
});

function markOrphan(block: PluginBlockOutput, originalParentId: string): PluginBlockOutput {
  const { metadata } = block;
  const processed_data = { ...metadata?.processed_data, orphaned: true, originalParentId };
  return { ...block, metadata: { ...metadata, processed_data } };
}
