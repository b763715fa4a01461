import type { DocumentPage as TreePage } from "../../../../../../shared/data-grid/document-page.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { beginningOf } from "../../../block-navigation/beginning-of.ts";
import { queryDocumentDescendants } from "../../../data-grid/queries/document-queries.ts";
import { findHiddenDatastores, READS_EVERYTHING, type ReadingScope } from "../../visible-datastores.ts";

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
  readonly content: string;
  readonly truncated: boolean;
}

export type FoundDocumentPage = Omit<TreePage, "blocks"> & { readonly blocks: readonly DocumentBlock[] };

/** Why there is no page. The caller may have to be told less. */
export interface MissingDocument {
  readonly missing: "unknown" | "deleting" | "closed";
}

/** A part of a document as it is read from top to bottom. All of it must be open to the reader. */
export function readDocumentPage(
  db: QueryConnection,
  { rootId, reader, maxCharsPerBlock, ...range }: DocumentPageRequest,
): FoundDocumentPage | MissingDocument {
  const deleting = findHiddenDatastores(db.raw, READS_EVERYTHING);
  const hidden = findHiddenDatastores(db.raw, reader);
  const explainAbsence = (datastores: readonly number[]): MissingDocument | undefined => {
    if (datastores.some((id) => deleting.has(id))) return { missing: "deleting" };
    return datastores.some((id) => hidden.has(id)) ? { missing: "closed" } : undefined;
  };
  const root = db.get<{ datastore: number }>("SELECT datastore FROM block WHERE _id = ?", rootId);
  if (!root) return { missing: "unknown" };
  const absence = explainAbsence([root.datastore]);
  if (absence) return absence;

  // One character more tells whether a text goes on.
  const page = queryDocumentDescendants(db, String(rootId), {
    ...range,
    maxTextLength: maxCharsPerBlock + 1,
  });
  return (
    explainAbsence(page.blocks.map(({ datastore }) => datastore)) ?? {
      ...page,
      blocks: page.blocks.map(({ _id, depth, content }) => ({
        id: _id,
        handle: `B${_id}`,
        depth,
        content: beginningOf(content, maxCharsPerBlock),
        truncated: content.length > maxCharsPerBlock,
      })),
    }
  );
}
