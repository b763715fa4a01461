/*
 * Keeps a journal of file changes for each transaction and replays it backwards to undo them. A
 * caller begins a transaction, records each change before making it, and ends with a commit or a
 * rollback. Previous contents go to a backup folder of the transaction's own, while the journal
 * stays in memory. Recordings are chained on one promise, which a commit and a rollback both wait
 * for, so neither overlooks a backup that is still being written.
 */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import type { VFS } from "../registry/vfs.ts";
import { createBackupFolder, removeBackupFolder, writeBackup } from "./backup-folder.ts";
import type {
  TransactionHandle,
  TransactionOperation,
  TransactionRecord,
  TransactionStatus,
} from "./transaction-record.ts";

interface Transaction {
  readonly record: TransactionRecord & { status: TransactionStatus; operations: TransactionOperation[] };
  /**
   * Unset until `begin` has created the folder. Recording a change with a previous content needs
   * it.
   */
  backupFolder?: string;
  /** Settles when everything recorded so far is on disk. */
  recorded: Promise<unknown>;
  /**
   * Set only while a rollback runs, so that simultaneous callers share one run.
   */
  rollback?: Promise<void>;
}

type TransactionReference = Pick<TransactionHandle, "id">;

/**
 * For this long after the end, `getTransaction` still finds the record and a repeated rollback
 * returns quietly. Later, the id is unknown and a rollback throws.
 */
const KEPT_AFTER_END_MS = 1000;

/**
 * Undoes a group of file changes when one of them fails. Each change is recorded, with the file's previous
 * content, before it happens. Rolling back asks for no rights: whoever made the changes had them.
 */
export class TransactionManager {
  readonly #vfs: Pick<VFS, "write" | "delete"> | undefined;
  readonly #tempBaseDir: string;
  readonly #transactions = new Map<string, Transaction>();

  constructor(vfs?: Pick<VFS, "write" | "delete">, tempBaseDir = join(tmpdir(), "app-transactions")) {
    this.#vfs = vfs;
    this.#tempBaseDir = tempBaseDir;
  }

  async begin(): Promise<TransactionHandle> {
    const id = `tx-${randomUUID()}`;
    const transaction: Transaction = {
      record: { id, startTime: Date.now(), operations: [], status: "active" },
      recorded: Promise.resolve(),
    };
    this.#transactions.set(id, transaction);
    try {
      transaction.backupFolder = await createBackupFolder(this.#tempBaseDir, id);
    } catch (error) {
      console.error("Failed to create transaction temp directory", { txId: id, error });
      throw error;
    }
    // The handle holds only the id, so each `addOperation` looks the transaction up anew.
    return { id, addOperation: (operation) => this.#recordLater(id, operation) };
  }

  /** Without a previous content, the file is new and a rollback deletes it. */
  async recordWrite(
    { id }: TransactionReference,
    path: string,
    content: string,
    previousContent?: string,
  ): Promise<void> {
    await this.#record(id, { type: "write", path, content, previousContent });
  }

  async recordDelete({ id }: TransactionReference, path: string, previousContent: string): Promise<void> {
    await this.#record(id, { type: "delete", path, previousContent });
  }

  async commit({ id }: TransactionReference): Promise<void> {
    const transaction = this.#require(id);
    const { record } = transaction;
    // Nothing is awaited between this check and the new status, so of two simultaneous commits the
    // second one throws.
    if (record.status !== "active") throw new Error(`Transaction ${id} is ${record.status}, cannot commit`);
    // Set before any waiting: new recordings are refused from here on, while those already queued
    // still finish in `#end`.
    record.status = "committed";
    await this.#end(transaction);
  }

  /** Can be repeated after a failure. */
  async rollback({ id }: TransactionReference): Promise<void> {
    const transaction = this.#require(id);
    const { status } = transaction.record;
    if (status === "committed") throw new Error(`Transaction ${id} already committed, cannot rollback`);
    if (status === "rolled_back") return;
    // A call during a running rollback joins it. Clearing the field afterwards lets a call after a
    // failure start a fresh attempt; the status is then still "rolling_back", which passes both
    // checks above.
    transaction.rollback ??= this.#rollBack(transaction).finally(() => {
      transaction.rollback = undefined;
    });
    await transaction.rollback;
  }

  getStats() {
    // Ended transactions count too, until their timer removes them.
    const statuses = [...this.#transactions.values()].map(({ record }) => record.status);
    const count = (status: TransactionStatus) => statuses.filter((other) => other === status).length;
    return {
      active: count("active"),
      committing: count("committing"),
      committed: count("committed"),
      rollingBack: count("rolling_back"),
      rolledBack: count("rolled_back"),
      total: statuses.length,
    };
  }

  getTransaction(id: string): TransactionRecord | null {
    return this.#transactions.get(id)?.record ?? null;
  }

  /** Forgets every transaction. Their backups stay on disk. */
  clear(): void {
    this.#transactions.clear();
  }

  #recordLater(id: string, operation: Parameters<TransactionHandle["addOperation"]>[0]): void {
    const { type, path, newContent = "", oldContent } = operation;
    // A delete without its old content is left out: having no backup, it would be undone like a
    // newly created file, by deleting the path.
    if (!this.#transactions.has(id) || (type === "delete" && oldContent === undefined)) return;
    this.#record(
      id,
      type === "write"
        ? { type, path, content: newContent, previousContent: oldContent }
        : { type, path, previousContent: oldContent },
    ).catch((error) =>
      console.error("Failed to record a transaction's operation", { txId: id, path, error }),
    );
  }

  // One after the other, so that they are undone in the order in which they came.
  async #record(id: string, operation: TransactionOperation): Promise<void> {
    const transaction = this.#require(id);
    const { status, operations } = transaction.record;
    // The status counts at the time of the call, not when the recording's turn comes. One accepted
    // just before a commit or rollback is therefore still completed.
    if (status !== "active") throw new Error(`Transaction ${id} is ${status}, cannot record operations`);
    // If a large file is recorded and then a small one, the small backup starts only after the
    // large one is done. `operations` thus keeps the order of the calls, however long each backup
    // takes.
    const recording = transaction.recorded.then(async () => {
      // The operation is added only after its backup is written, so a failed backup leaves no
      // entry that could not be undone.
      operations.push({ ...operation, ...(await this.#backUp(transaction, operation)) });
    });
    // The chain swallows the failure so that later recordings still get their turn. The caller
    // learns of it from `recording`.
    transaction.recorded = recording.catch(() => {});
    await recording;
  }

  async #backUp({ record, backupFolder }: Transaction, { path, previousContent }: TransactionOperation) {
    // Compared with undefined, not tested for truth: a file that was empty has "" as its previous
    // content and needs a backup, or a rollback would delete it instead of emptying it.
    if (previousContent === undefined) return undefined;
    if (!backupFolder) throw new Error(`Transaction ${record.id} has no folder for backups`);
    return { backupPath: await writeBackup(backupFolder, path, previousContent) };
  }

  async #rollBack(transaction: Transaction): Promise<void> {
    const { record } = transaction;
    const txId = record.id;
    // Refuses commits and further recordings from now on. It stays so after a failure, when only
    // another rollback is accepted.
    record.status = "rolling_back";
    const vfs = this.#vfs;
    if (!vfs) {
      console.error("Cannot rollback: VFS not provided to TransactionManager", { txId });
      throw new Error("TransactionManager requires VFS reference for rollback support");
    }
    try {
      await transaction.recorded;
      // Newest first, one at a time. If a file was created with "a" and then overwritten with "b",
      // the first step writes "a" back and the second deletes the file. `toReversed` copies the
      // list, so a repeated attempt again finds all of it.
      for (const operation of record.operations.toReversed()) await undo(vfs, operation);
    } catch (error) {
      console.error("Error during transaction rollback", { txId, error });
      throw new Error(`Transaction rollback failed: ${error}`, { cause: error });
    }
    record.status = "rolled_back";
    await this.#end(transaction);
  }

  async #end({ record, recorded, backupFolder }: Transaction): Promise<void> {
    const txId = record.id;
    // `unref` keeps this timer from holding the process open.
    setTimeout(() => this.#transactions.delete(txId), KEPT_AFTER_END_MS).unref();
    // A backup still being written must land before its folder is removed.
    await recorded;
    try {
      if (backupFolder) await removeBackupFolder(backupFolder);
    } catch (error) {
      // Only a warning, since the transaction's outcome is already settled.
      console.warn("Failed to remove transaction temp directory", { txId, error });
    }
  }

  #require(id: string): Transaction {
    const transaction = this.#transactions.get(id);
    if (!transaction) throw new Error(`Transaction not found: ${id}`);
    return transaction;
  }
}

/**
 * The backup decides, not the operation's type: overwritten and deleted files are both written
 * back, and a path without a backup is deleted.
 */
async function undo(vfs: Pick<VFS, "write" | "delete">, { path, backupPath }: TransactionOperation) {
  if (backupPath) return vfs.write(path, await readFile(backupPath, "utf8"));
  await vfs.delete(path).catch((error) => {
    // The write may have failed, or an earlier attempt got this far.
    if (!hasErrorCode(error, "NOT_FOUND")) throw error;
  });
}
