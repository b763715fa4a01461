import { revisionOf, textOf } from "../../../../../shared/projects/document-revision.ts";
import type { DocumentBlock } from "../../../../../shared/projects/project-documents.ts";
import type { Outcome } from "../../../../../shared/projects/project-record.ts";
import { parseRecord, recordOf } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeClock } from "../../vault-query/reading/write-local-time.ts";
import { createBlockUid, hasBlock, insertBlock, listBlocks } from "./document-blocks.ts";
import { type DocumentRoot, findDocumentRoot, isUsable } from "./document-root.ts";
import { createView, listViews } from "./document-views.ts";

export interface OpenDocument {
  readonly projectId: number;
  readonly root: DocumentRoot;
}

/** Is noted at the root of a document that an agent has changed. */
interface LeftByAgent {
  readonly revision: string;
  /** The document that holds what a person had written there, if anybody had. */
  readonly copyUid?: string | undefined;
}

/** Marks are no words: they come and go without anything being lost. */
const WORD = /[^\s\p{P}`~|=+<>^]+/gu;

/**
 * Has an agent or a program outside change a document. If words of a person go with that, the document stays beside it as
 * that person has left it. To be called in a transaction.
 */
export function keepPersonsText<Result>(
  vault: QueryConnection,
  document: OpenDocument,
  change: () => Outcome<Result>,
): Outcome<Result> {
  const { root } = document;
  const before = listBlocks(vault, root);
  const outcome = change();
  if (!outcome.success) return outcome;
  const after = listBlocks(vault, root);
  const left = findLeftByAgent(vault, root, before);
  let copyUid = left?.copyUid;
  if (!left && listWords(before).length > 0) {
    // What a person has written is still to be kept, once somebody changes more.
    if (!losesWords(before, after)) return outcome;
    copyUid = copyDocument(vault, document, before);
  }
  const leftByAgent: LeftByAgent = { revision: revisionOf(after), copyUid };
  const metadata = JSON.stringify({ ...readMetadata(vault, root), leftByAgent });
  vault.run("UPDATE block SET metadata = ? WHERE _id = ?", metadata, root.rootBlockId);
  return outcome;
}

function copyDocument(
  vault: QueryConnection,
  { projectId, root: { rootUid } }: OpenDocument,
  paragraphs: readonly DocumentBlock[],
): string {
  const original = listViews(vault, projectId).find(({ id }) => id === rootUid);
  if (!original) throw new Error("The document to be kept isn't there");
  const created = createView(vault, projectId, `${original.name} before ${writeClock(Date.now())}`);
  if (!created.success) throw new Error(created.error);
  const copy = findDocumentRoot(vault, projectId, created.view.id);
  if (!isUsable(copy)) throw new Error("The copy of the document isn't there");
  for (const { content, markdown, sequence, metadata, editedTime } of paragraphs) {
    const block = { sourceUid: createBlockUid(), content, markdown, sequence };
    insertBlock(vault, copy, { ...block, metadata: JSON.stringify(metadata) }, editedTime);
  }
  // Nobody has written in it just now.
  vault.run("UPDATE block SET mtime = ? WHERE _id = ?", original.editedTime, copy.rootBlockId);
  return copy.rootUid;
}

function losesWords(before: readonly DocumentBlock[], after: readonly DocumentBlock[]): boolean {
  const left = new Map<string, number>();
  for (const word of listWords(after)) left.set(word, (left.get(word) ?? 0) + 1);
  return listWords(before).some((word) => {
    const count = left.get(word) ?? 0;
    left.set(word, count - 1);
    return count < 1;
  });
}

const listWords = (paragraphs: readonly DocumentBlock[]): readonly string[] =>
  paragraphs.flatMap((paragraph) => textOf(paragraph).match(WORD) ?? []);

/** Nothing where a person has written since, or has deleted the copy of what they had written. */
function findLeftByAgent(
  vault: QueryConnection,
  root: DocumentRoot,
  present: readonly DocumentBlock[],
): Pick<LeftByAgent, "copyUid"> | undefined {
  const { revision, copyUid } = recordOf(readMetadata(vault, root).leftByAgent);
  if (revision !== revisionOf(present)) return undefined;
  if (typeof copyUid !== "string") return {};
  return hasBlock(vault, root.datastoreId, copyUid) ? { copyUid } : undefined;
}

function readMetadata(vault: QueryConnection, { rootBlockId }: DocumentRoot): Record<string, unknown> {
  const row = vault.get<{ metadata: string | null }>("SELECT metadata FROM block WHERE _id = ?", rootBlockId);
  return parseRecord(row?.metadata) ?? {};
}
