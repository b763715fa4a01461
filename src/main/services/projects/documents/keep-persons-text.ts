import { revisionOf, textOf } from "../../../../../shared/projects/document-revision.ts";
import type { DocumentBlock } from "../../../../../shared/projects/project-documents.ts";
import type { Outcome } from "../../../../../shared/projects/project-record.ts";
import { parseRecord, recordOf } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeClock } from "../../vault-query/reading/write-local-time.ts";
import { createBlockUid, hasBlock, insertBlock, listBlocks } from "./document-blocks.ts";
import { type DocumentRoot, findDocumentRoot, isUsable } from "./document-root.ts";
import { createView, listViews } from "./document-views.ts";
import { markInstruction } from "./mark-instruction.ts";
import { requireInstructions } from "./require-instructions.ts";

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

interface RootRecord {
  readonly metadata: Readonly<Record<string, unknown>>;
  readonly editedTime: number;
}

/**
 * Has an agent or a program outside change a document. Unless all paragraphs of a person stay, the document stays beside it
 * as that person has left it. Instructions can't go. To be called in a transaction.
 */
export function keepPersonsText<Result>(
  vault: QueryConnection,
  document: OpenDocument,
  change: () => Outcome<Result>,
): Outcome<Result> {
  const { root } = document;
  const before = listBlocks(vault, root);
  const { metadata, editedTime } = readRoot(vault, root);
  const outcome = change();
  if (!outcome.success) return outcome;
  const after = listBlocks(vault, root);
  requireInstructions(before, after);
  const left = findLeftByAgent(vault, root, { paragraphs: before, metadata });
  let copyUid = left?.copyUid;
  const written = listTexts(before);
  if (!left && written.length > 0) {
    // What a person has written is still to be kept, once somebody changes more.
    if (stayInOrder(written, listTexts(after))) return outcome;
    copyUid = copyDocument(vault, document, { paragraphs: before, editedTime });
  }
  const leftByAgent: LeftByAgent = { revision: revisionOf(after), copyUid };
  const noted = JSON.stringify({ ...metadata, leftByAgent });
  vault.run("UPDATE block SET metadata = ? WHERE _id = ?", noted, root.rootBlockId);
  return outcome;
}

function copyDocument(
  vault: QueryConnection,
  { projectId, root: { rootUid } }: OpenDocument,
  { paragraphs, editedTime }: { readonly paragraphs: readonly DocumentBlock[]; readonly editedTime: number },
): string {
  const views = listViews(vault, projectId);
  const original = views.find(({ id }) => id === rootUid);
  if (!original) throw new Error("The document to be kept isn't there");
  const names = new Set(views.map(({ name }) => name));
  const created = createView(vault, projectId, nameCopy(original.name, names));
  if (!created.success) throw new Error(created.error);
  const copy = findDocumentRoot(vault, projectId, created.view.id);
  if (!isUsable(copy)) throw new Error("The copy of the document isn't there");
  for (const { content, markdown, sequence, metadata, editedTime: writtenAt } of paragraphs) {
    const block = { sourceUid: createBlockUid(), content, markdown, sequence };
    // Instructions stay in the document itself.
    const copied = metadata && markInstruction(metadata, markdown, false);
    insertBlock(vault, copy, { ...block, metadata: JSON.stringify(copied) }, writtenAt);
  }
  // Nobody has written in it just now.
  vault.run("UPDATE block SET mtime = ? WHERE _id = ?", editedTime, copy.rootBlockId);
  return copy.rootUid;
}

/** Within a minute, a person can write anew what an agent changes again. */
function nameCopy(original: string, taken: ReadonlySet<string>): string {
  const name = `${original} before ${writeClock(Date.now())}`;
  let distinct = name;
  for (let count = 2; taken.has(distinct); count += 1) distinct = `${name} (${count})`;
  return distinct;
}

/** Others may stand between them. */
function stayInOrder(texts: readonly string[], among: readonly string[]): boolean {
  let next = 0;
  return texts.every((text) => {
    next = among.indexOf(text, next) + 1;
    return next > 0;
  });
}

const listTexts = (paragraphs: readonly DocumentBlock[]): readonly string[] =>
  paragraphs.map(textOf).filter((text) => text.trim());

/** Nothing where a person has written since, or has deleted the copy of what they had written. */
function findLeftByAgent(
  vault: QueryConnection,
  { datastoreId }: DocumentRoot,
  present: Pick<RootRecord, "metadata"> & { readonly paragraphs: readonly DocumentBlock[] },
): Pick<LeftByAgent, "copyUid"> | undefined {
  const { revision, copyUid } = recordOf(present.metadata.leftByAgent);
  if (revision !== revisionOf(present.paragraphs)) return undefined;
  if (typeof copyUid !== "string") return {};
  return hasBlock(vault, datastoreId, copyUid) ? { copyUid } : undefined;
}

function readRoot(vault: QueryConnection, { rootBlockId }: DocumentRoot): RootRecord {
  const sql = "SELECT metadata, mtime AS editedTime FROM block WHERE _id = ?";
  const row = vault.get<{ metadata: string | null; editedTime: number }>(sql, rootBlockId)!;
  return { ...row, metadata: parseRecord(row.metadata) ?? {} };
}
