import type { DocumentPage as TreePage } from "../../../../../../shared/data-grid/document-page.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../../database/vault/readable-content.ts";
import { beginningToRead } from "../../../../libs/beginning-of.ts";
import { loadTreeRows } from "../../../data-grid/queries/document-rows.ts";
import { countDocument } from "../../../data-grid/queries/document-walk.ts";
import { READS_EVERYTHING, type ReadingScope } from "../../../reading-scope/reading-scope.ts";
import { findBlocksWithin, findHiddenDatastores } from "../../../reading-scope/visible-datastores.ts";
import { findAnswered } from "../../reading/find-answered.ts";
import { placeTexts } from "../../reading/place-texts.ts";
import { Transcript } from "../../reading/transcript.ts";
import { readPassages } from "./read-passages.ts";
import { selectTextsToRead } from "./select-texts-to-read.ts";

export interface DocumentPageRequest {
  readonly rootId: number;
  readonly maxDepth: number;
  readonly limit: number;
  readonly offset: number;
  readonly maxCharsPerBlock: number;
  readonly reader: ReadingScope;
}

export interface DocumentBlock {
  readonly id: number;
  /** By which a model refers to it. */
  readonly handle: string;
  /** 0 for the root. */
  readonly depth: number;
  /** As in a transcript: it begins with who says it and when, where that has changed. */
  readonly content: string;
  readonly truncated: boolean;
}

export type FoundDocumentPage = Omit<TreePage, "blocks"> & { readonly blocks: readonly DocumentBlock[] };

/** Why there is no page. The caller may have to be told less. */
export interface MissingDocument {
  readonly missing: "unknown" | "deleting" | "closed";
}

/** A part of a document as it is read from top to bottom. All of it must be open to the reader, or only passages are. */
export function readDocumentPage(
  db: QueryConnection,
  request: DocumentPageRequest,
): FoundDocumentPage | MissingDocument {
  const { rootId, reader, maxDepth, limit, offset, maxCharsPerBlock } = request;
  const deleting = findHiddenDatastores(db.raw, READS_EVERYTHING);
  const hidden = findHiddenDatastores(db.raw, reader);
  const explainAbsence = (blockIds: readonly number[]): MissingDocument | undefined => {
    if (findBlocksWithin(db.raw, deleting, blockIds).size > 0) return { missing: "deleting" };
    return findBlocksWithin(db.raw, hidden, blockIds).size > 0 ? { missing: "closed" } : undefined;
  };
  const absence = explainAbsence([rootId]);
  if (absence) return (absence.missing === "closed" && readPassages(db, request)) || absence;
  if (!db.get("SELECT 1 FROM block WHERE _id = ?", rootId)) return { missing: "unknown" };

  // One character more tells whether a text goes on.
  const maxTextLength = maxCharsPerBlock + 1;
  const walk = { rootId, maxDepth, isBounded: false };
  const range = { limit, offset, mostChars: maxCharsPerBlock };
  const { ids, continued, end, isWhole } = selectTextsToRead(db, walk, range);
  const rows = loadTreeRows(db, ids, rootId, maxTextLength);
  const places = placeTexts(db, continued, reader);
  const answered = findAnswered(db, rows, reader);
  const transcript = new Transcript(reader);
  return (
    explainAbsence(ids) ?? {
      totalCount: isWhole && ids.length > 0 ? end : countDocument(db, walk),
      hasMore: !isWhole,
      nextOffset: isWhole ? null : end,
      blocks: withReadableContent(db.raw, rows, {
        mostCharacters: maxTextLength,
        isMessageOpen: () => true,
      }).map((row) => {
        // SQLite also keeps bytes in a column for texts.
        const text = typeof row.content === "string" ? row.content : "";
        return {
          id: row._id,
          handle: `B${row._id}`,
          depth: row.depth,
          content: transcript.write(
            { ...row, content: beginningToRead(text, maxCharsPerBlock) },
            { speakerAbove: places.get(row._id)?.speaker, answered: answered.get(row._id) },
          ),
          truncated: text.length > maxCharsPerBlock,
        };
      }),
    }
  );
}
