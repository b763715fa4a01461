import { textOf } from "../../../../../shared/projects/document-revision.ts";
import type { DocumentView } from "../../../../../shared/projects/project-documents.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { listBlocks } from "./document-blocks.ts";
import { findDocumentRoot, isUsable } from "./document-root.ts";
import { listViews } from "./document-views.ts";
import { keepLinesApart } from "./keep-lines-apart.ts";

export interface ReadDocument extends DocumentView {
  /** As other programs read it. */
  readonly markdown: string;
}

/** What is written in the project that has this datastore. Of chosen blocks, documents have only these paragraphs. */
export function readDocuments(
  vault: QueryConnection,
  datastoreId: number,
  chosen?: ReadonlySet<number>,
): ReadDocument[] {
  const project = vault.get<{ id: number }>(
    "SELECT _id AS id FROM project WHERE datastore_id = ?",
    datastoreId,
  );
  if (!project) return [];
  const documents = listViews(vault, project.id).flatMap((view) => {
    const root = findDocumentRoot(vault, project.id, view.id);
    if (!isUsable(root)) return [];
    const paragraphs = listBlocks(vault, root).filter(({ _id }) => !chosen || chosen.has(_id));
    if (chosen && paragraphs.length === 0 && !chosen.has(root.rootBlockId)) return [];
    return { ...view, markdown: keepLinesApart(paragraphs.map(textOf).join("\n")) };
  });
  // Each project has a document from the start, and many write in others.
  const written = documents.filter(({ isDefault, markdown }) => !isDefault || markdown.trim() !== "");
  return written.length > 0 ? written : documents;
}
