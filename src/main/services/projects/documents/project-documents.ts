/*
 * Reads and changes the documents of projects, and is where writers are told apart and
 * simultaneous saves are kept in order. Reading finds the vault and answers with something empty
 * if there is none. Most changes go through `#change`, which runs them within one `vault.write`;
 * replacing a whole document first waits for the lock of its datastore. A change by an agent is
 * wrapped in `keepPersonsText`, while one by a person runs directly. Expected failures come back
 * as refusals.
 */
import type {
  DocumentBlock,
  DocumentBlockInput,
  DocumentRootRef,
  DocumentRow,
  DocumentView,
  FoundDocument,
  LatestDocument,
} from "../../../../../shared/projects/project-documents.ts";
import type { Outcome, Refusal } from "../../../../../shared/projects/project-record.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { deleteDependents } from "../../datastore/deletion/delete-dependents.ts";
import {
  datastoreWriteLockKey,
  getDatastoreWriteLock,
} from "../../datastore/write-lock/get-datastore-write-lock.ts";
import type { ProjectVaults } from "../project-vaults.ts";
import { findProjectDatastore } from "../records/delete-project-rows.ts";
import { appendBlock, deleteBlock, listBlocks, updateBlockText } from "./document-blocks.ts";
import { type DocumentRoot, findDocumentRoot, isUsable } from "./document-root.ts";
import { createView, findDeletableView, listViews, NO_DATASTORE, renameView } from "./document-views.ts";
import { findInDocuments } from "./find-in-documents.ts";
import { keepPersonsText, type OpenDocument } from "./keep-persons-text.ts";
import { listLatestDocuments } from "./list-latest-documents.ts";
import { markInstruction } from "./mark-instruction.ts";
import { recognizeParagraphs } from "./recognize-paragraphs.ts";
import { replaceBlocks } from "./replace-blocks.ts";

/** Agents stand for programs outside, too. What they take away from a person's text is kept. */
export type DocumentWriter = "person" | "agent";

interface Rewriting {
  /** Only a document that is still as it was when it was edited is written. */
  readonly basis?: string | undefined;
  /**
   * Left out, it means a person, and then no copy of the earlier text is kept.
   */
  readonly writer?: DocumentWriter | undefined;
}

/** What the folder of a project's workspace takes to be read may take longer; the editor tries again. */
const LONGEST_WAIT_MS = 10_000;

/**
 * Holds where the caller gives no limit, as does the number below.
 */
const FOUND_DOCUMENTS = 20;
const LATEST_DOCUMENTS = 10;

const NO_ROOT: Refusal = { success: false, error: "Document root not found" };
const NO_BLOCK: Refusal = { success: false, error: "Block not found" };
const NO_NAME: Refusal = { success: false, error: "Document name is required" };

/** The documents of projects. Without a `viewId` it is about a project's default document. */
export class ProjectDocuments {
  protected readonly vaults: ProjectVaults;

  constructor(vaults: ProjectVaults) {
    this.vaults = vaults;
  }

  /** What the project's assistant has written may be on its way into the same datastore. */
  protected whileNobodyWrites<Result>(datastoreId: number, work: () => Promise<Result>): Promise<Result> {
    // The key is made from the datastore, not the document, so saves to two documents of one
    // project wait for each other.
    const key = datastoreWriteLockKey(datastoreId);
    return getDatastoreWriteLock().run(key, work, { timeoutMs: LONGEST_WAIT_MS });
  }

  /**
   * Without the vault, all three fields are null. With it, `datastoreId` can be set although no
   * document was found.
   */
  async getDocumentRoot(vaultId: string, projectId: number, viewId?: string): Promise<DocumentRootRef> {
    const vault = await this.vaults.find(vaultId);
    return vault
      ? findDocumentRoot(vault.connect(), projectId, viewId)
      : { rootUid: null, rootBlockId: null, datastoreId: null };
  }

  async listDocumentBlocks(
    vaultId: string,
    projectId: number,
    viewId?: string,
  ): Promise<{ blocks: DocumentBlock[] }> {
    const vault = await this.vaults.find(vaultId);
    if (!vault) return { blocks: [] };
    const root = findDocumentRoot(vault.connect(), projectId, viewId);
    // A document that can't be used reads as an empty one, so callers can't tell the two apart
    // here.
    return { blocks: isUsable(root) ? listBlocks(vault.connect(), root) : [] };
  }

  createDocumentBlock(
    vaultId: string,
    projectId: number,
    input: DocumentBlockInput,
    writer: DocumentWriter = "person",
  ): Promise<Outcome<{ block: DocumentBlock }>> {
    const { content, metadata } = input;
    // A new paragraph doesn't become an instruction through the metadata it brings: if that is
    // marked as one, its entity is described anew from the content. Other metadata passes
    // unchanged.
    const block = metadata ? { ...input, metadata: markInstruction(metadata, content, false) } : input;
    return this.#change(vaultId, "createDocumentBlock", "Failed to create block", (rows) => {
      const root = findDocumentRoot(rows, projectId, input.viewId);
      if (!isUsable(root)) return NO_ROOT;
      // Appending is handed on as a function because `keepPersonsText` has to list the paragraphs
      // before and after it.
      const append = () => ({ success: true, block: appendBlock(rows, root, block) }) as const;
      return changeAs(writer, rows, { projectId, root }, append);
    });
  }

  /** Only in the default document. */
  updateDocumentBlock(
    vaultId: string,
    projectId: number,
    sourceUid: string,
    content: string,
    writer: DocumentWriter = "person",
  ): Promise<Outcome> {
    // `updateBlockText` answers with a boolean, which `changeDefaultDocument` turns into success
    // or "Block not found".
    return this.#change(vaultId, "updateDocumentBlock", "Failed to update block", (rows) =>
      changeDefaultDocument(writer, rows, projectId, (root) =>
        updateBlockText(rows, root, sourceUid, content),
      ),
    );
  }

  /** Only in the default document. */
  deleteDocumentBlock(
    vaultId: string,
    projectId: number,
    sourceUid: string,
    writer: DocumentWriter = "person",
  ): Promise<Outcome> {
    return this.#change(vaultId, "deleteDocumentBlock", "Failed to delete block", (rows) =>
      changeDefaultDocument(writer, rows, projectId, (root) => deleteBlock(rows, root, sourceUid)),
    );
  }

  replaceDocumentContent(
    vaultId: string,
    projectId: number,
    rows: readonly DocumentRow[],
    viewId?: string,
    { basis, writer = "person" }: Rewriting = {},
  ): Promise<Outcome> {
    const operation = "replaceDocumentContent";
    return this.vaults.work(vaultId, operation, "Failed to write document", async (vault) => {
      // This first look is only for the datastore, whose id is needed for the lock.
      const { datastoreId } = findDocumentRoot(vault.connect(), projectId, viewId);
      if (datastoreId === null) return NO_ROOT;
      const write = () =>
        vault.write((connection) => {
          // Looked up again, since the document may have been deleted or changed while this waited
          // for the lock.
          const root = findDocumentRoot(connection, projectId, viewId);
          if (!isUsable(root)) return NO_ROOT;
          // An agent's rows are first matched with the paragraphs that are there; a person's rows
          // are taken as they come.
          const known = writer === "agent" ? recognizeParagraphs(rows, listBlocks(connection, root)) : rows;
          // The basis is checked within the same write that replaces the blocks, so no other
          // change can come between the two.
          const replace = () => replaceBlocks(connection, root, known, basis);
          return changeAs(writer, connection, { projectId, root }, replace);
        });
      // The lock is taken first and the write begins inside it, so no write stays open during the
      // wait.
      return this.whileNobodyWrites(datastoreId, write);
    });
  }

  async listDocumentViews(vaultId: string, projectId: number): Promise<{ views: DocumentView[] }> {
    const vault = await this.vaults.find(vaultId);
    return { views: vault ? listViews(vault.connect(), projectId) : [] };
  }

  createDocumentView(
    vaultId: string,
    projectId: number,
    name: string,
    { viewId }: { readonly viewId?: string | undefined } = {},
  ): Promise<Outcome<{ view: DocumentView }>> {
    return this.#change(vaultId, "createDocumentView", "Failed to create document", (rows) =>
      name.trim() ? createView(rows, projectId, name.trim(), viewId) : NO_NAME,
    );
  }

  renameDocumentView(vaultId: string, projectId: number, viewId: string, name: string): Promise<Outcome> {
    return this.#change(vaultId, "renameDocumentView", "Failed to rename document", (rows) =>
      name.trim() ? renameView(rows, projectId, viewId, name.trim()) : NO_NAME,
    );
  }

  deleteDocumentView(vaultId: string, projectId: number, viewId: string): Promise<Outcome> {
    return this.vaults.work(vaultId, "deleteDocumentView", "Failed to delete document", async (vault) => {
      // A refusal ends the work here, before anything is deleted.
      const found = findDeletableView(vault.connect(), projectId, viewId);
      if (!found.success) return found;
      const datastore = findProjectDatastore(vault.connect(), projectId)!;
      const { _id: documentId } = found.row;
      // What it holds goes with it.
      const deleteRows = (rows: QueryConnection) => rows.run("DELETE FROM block WHERE _id = ?", documentId);
      // This needs the vault itself rather than one connection, so it doesn't go through
      // `#change`. The document's own row is deleted by the function passed along.
      await deleteDependents(vault, { datastore, documentId }, { deleteRows });
      return { success: true };
    });
  }

  /** For the person alone: what is written in projects stays out of all searches of assistants and programs. */
  async findInDocuments(
    vaultId: string,
    query: string,
    limit = FOUND_DOCUMENTS,
  ): Promise<{ documents: FoundDocument[] }> {
    const vault = await this.vaults.find(vaultId);
    return { documents: vault ? await findInDocuments(vault.connect(), query, limit) : [] };
  }

  async listLatestDocuments(
    vaultId: string,
    limit = LATEST_DOCUMENTS,
  ): Promise<{ documents: LatestDocument[] }> {
    const vault = await this.vaults.find(vaultId);
    return { documents: vault ? listLatestDocuments(vault.connect(), limit) : [] };
  }

  #change<Result>(
    vaultId: string,
    operation: string,
    defaultError: string,
    change: (vault: QueryConnection) => Outcome<Result>,
  ): Promise<Outcome<Result>> {
    // `change` returns its outcome directly, not as a promise, so it can't wait for anything while
    // the write is open. `keepPersonsText` relies on running inside such a write.
    return this.vaults.work(vaultId, operation, defaultError, (vault) => vault.write(change));
  }
}

function changeAs<Result>(
  writer: DocumentWriter,
  vault: QueryConnection,
  document: OpenDocument,
  change: () => Outcome<Result>,
): Outcome<Result> {
  // An agent's change and the copy of the person's text belong to the same write, since both use
  // the connection given here.
  return writer === "person" ? change() : keepPersonsText(vault, document, change);
}

function changeDefaultDocument(
  writer: DocumentWriter,
  vault: QueryConnection,
  projectId: number,
  change: (root: DocumentRoot) => boolean,
): Outcome {
  // No `viewId` is passed, which is what limits these changes to the default document.
  const root = findDocumentRoot(vault, projectId);
  if (!isUsable(root)) return NO_DATASTORE;
  // False from `change` means that no paragraph was reached. As a refusal, it makes
  // `keepPersonsText` return before it copies or notes anything.
  return changeAs(writer, vault, { projectId, root }, () => (change(root) ? { success: true } : NO_BLOCK));
}
