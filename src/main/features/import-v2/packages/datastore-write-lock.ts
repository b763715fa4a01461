import { randomBytes } from "node:crypto";
import { link, open, readFile, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { z } from "zod";
import { parseRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { isStillRunning, PROCESS_START_MS } from "../framework/is-still-running.ts";
import { DATASTORE_EVENT_SCHEMA_VERSION } from "./datastore-trace-event.ts";
import { appendDatastoreEvent } from "./event-trace.ts";
import { faultInjector } from "./fault-injector.ts";
import { FAULT_LABELS } from "./fault-labels.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.datastore-lock");

const DatastoreLockHolderSchema = z.object({ pid: z.number(), importId: z.string(), acquiredAt: z.string() });
export type DatastoreLockHolder = z.infer<typeof DatastoreLockHolderSchema>;

export interface DatastoreLockHandle {
  readonly datastoreGuid: string;
  readonly importId: string;
  readonly acquiredAt: string;
  /** Only the first call does anything. */
  readonly release: () => Promise<void>;
}

export interface DatastoreLockInspection {
  readonly present: boolean;
  /** Nobody who still runs holds it: the next writer takes it over. */
  readonly stale: boolean;
  readonly holder: DatastoreLockHolder | null;
}

export class LockBusyError extends Error {
  override readonly name = "LockBusyError";
  readonly datastoreGuid: string;
  readonly holder: DatastoreLockHolder | null;

  constructor(datastoreGuid: string, holder: DatastoreLockHolder | null) {
    const by = holder ? ` by pid=${holder.pid} importId=${holder.importId}` : "";
    super(`Datastore ${datastoreGuid} lock is held${by}`);
    this.datastoreGuid = datastoreGuid;
    this.holder = holder;
  }
}

const UNREADABLE_LOCK_WAIT_MS = 100;

const claimedByThisThread = new Set<string>();

/**
 * Makes the caller the only one, in all threads and processes, who changes the attachments of a datastore. Never
 * waits: a lock that is held is a `LockBusyError`.
 */
export async function acquireDatastoreLock(
  datastoreDir: string,
  { importId }: { readonly importId: string },
): Promise<DatastoreLockHandle> {
  const datastoreGuid = basename(datastoreDir);
  if (claimedByThisThread.has(datastoreGuid)) throw new LockBusyError(datastoreGuid, null);
  claimedByThisThread.add(datastoreGuid);
  try {
    const holder = describeHolder(importId);
    if (!(await createLockFile(lockPathOf(datastoreDir), holder)))
      await replaceStaleLock(datastoreDir, holder);
    log.debug("Acquired datastore lock", { datastoreGuid, importId });
    await appendDatastoreEvent(datastoreDir, { type: "lock-acquired", ...traced(), ...holder });
    faultInjector.maybeThrow(FAULT_LABELS.LOCK_ACQUIRED);
    return createHandle(datastoreDir, holder);
  } catch (error) {
    claimedByThisThread.delete(datastoreGuid);
    throw error;
  }
}

export async function inspectDatastoreLock(datastoreDir: string): Promise<DatastoreLockInspection> {
  const holder = await readLockHolder(lockPathOf(datastoreDir));
  if (holder === undefined) return { present: false, stale: false, holder: null };
  return { present: true, stale: !isRunning(holder), holder };
}

/**
 * Frees the lock that an import in this process has left because its thread was ended. Only for who knows that it was:
 * from outside, the lock looks as if somebody held it.
 */
export async function releaseLockOfEndedThread(datastoreDir: string, importId: string): Promise<void> {
  const { holder } = await inspectDatastoreLock(datastoreDir);
  if (holder?.pid === process.pid && holder.importId === importId) await breakLock(datastoreDir, holder);
}

function describeHolder(importId: string): DatastoreLockHolder {
  // A clock that was put back would make the lock look like that of an earlier process.
  const acquiredAt = new Date(Math.max(Date.now(), PROCESS_START_MS)).toISOString();
  return { pid: process.pid, importId, acquiredAt };
}

function createHandle(datastoreDir: string, holder: DatastoreLockHolder): DatastoreLockHandle {
  const datastoreGuid = basename(datastoreDir);
  const { importId, acquiredAt } = holder;
  let released = false;
  const release = async () => {
    if (released) return;
    released = true;
    try {
      faultInjector.maybeThrow(FAULT_LABELS.LOCK_BEFORE_RELEASE);
      if (!(await removeLockFile(datastoreDir))) return;
    } finally {
      claimedByThisThread.delete(datastoreGuid);
    }
    const heldForMs = Math.max(0, Date.now() - Date.parse(acquiredAt));
    const event = { type: "lock-released", ...traced(), importId, pid: holder.pid, heldForMs } as const;
    await appendDatastoreEvent(datastoreDir, event);
  };
  return { datastoreGuid, importId, acquiredAt, release };
}

async function removeLockFile(datastoreDir: string): Promise<boolean> {
  const lockPath = lockPathOf(datastoreDir);
  try {
    await rm(lockPath, { force: true });
    return true;
  } catch (error) {
    const attributes = { datastoreGuid: basename(datastoreDir), lockPath, error: messageOf(error) };
    log.warn("Failed to remove datastore lock file", attributes);
    return false;
  }
}

/**
 * Takes the place of a lock whose holder no longer runs. Several may find it at once, and the slower would remove
 * the new lock of the faster: so only one at a time may look and remove.
 */
async function replaceStaleLock(datastoreDir: string, holder: DatastoreLockHolder): Promise<void> {
  const datastoreGuid = basename(datastoreDir);
  const found = await inspectDatastoreLock(datastoreDir);
  if (found.present && !found.stale) throw new LockBusyError(datastoreGuid, found.holder);
  // On some drives the text of a new lock comes a moment after its file.
  if (found.present && !found.holder) await setTimeout(UNREADABLE_LOCK_WAIT_MS);

  const breakerPath = `${lockPathOf(datastoreDir)}.breaker`;
  if (!(await becomeBreaker(breakerPath, holder))) throw new LockBusyError(datastoreGuid, null);
  try {
    const { present, stale, holder: prior } = await inspectDatastoreLock(datastoreDir);
    if (present && stale) await breakLock(datastoreDir, prior);
    if (await createLockFile(lockPathOf(datastoreDir), holder)) return;
  } finally {
    await rm(breakerPath, { force: true }).catch(() => {});
  }
  throw new LockBusyError(datastoreGuid, (await inspectDatastoreLock(datastoreDir)).holder);
}

async function becomeBreaker(breakerPath: string, holder: DatastoreLockHolder): Promise<boolean> {
  if (await createLockFile(breakerPath, holder)) return true;
  const other = await readLockHolder(breakerPath);
  if (other === undefined || isRunning(other)) return false;
  await rm(breakerPath, { force: true });
  return createLockFile(breakerPath, holder);
}

async function breakLock(datastoreDir: string, prior: DatastoreLockHolder | null): Promise<void> {
  const lockPath = lockPathOf(datastoreDir);
  const { pid = null, importId = null, acquiredAt = null } = prior ?? {};
  log.warn("Breaking stale datastore lock", {
    datastoreGuid: basename(datastoreDir),
    lockPath,
    stalePid: pid,
    staleImportId: importId,
    staleAcquiredAt: acquiredAt,
  });
  await rm(lockPath, { force: true });
  const { schemaVersion, ts } = traced();
  const priorHolder = { pid, importId, acquiredAt };
  const event = { type: "lock-stale-broken", schemaVersion, ts, brokenAt: ts, priorHolder } as const;
  await appendDatastoreEvent(datastoreDir, event);
}

/** False when there is one. The file never exists without its text, or it would look like a stale lock. */
async function createLockFile(path: string, holder: DatastoreLockHolder): Promise<boolean> {
  const text = JSON.stringify(holder);
  const draft = `${path}.tmp.${Date.now()}.${randomBytes(6).toString("hex")}`;
  try {
    await createFile(draft, text);
    await link(draft, path).catch((error) => {
      if (hasErrorCode(error, "EEXIST")) throw error;
      // Some drives can't give a file a second name.
      return createFile(path, text);
    });
    return true;
  } catch (error) {
    if (hasErrorCode(error, "EEXIST")) return false;
    throw error;
  } finally {
    await rm(draft, { force: true }).catch(() => {});
  }
}

async function createFile(path: string, text: string): Promise<void> {
  await using file = await open(path, "wx", 0o644);
  await file.writeFile(text);
  await file.sync().catch(() => {});
}

/** Nothing when there is no lock, and null when it names no holder. */
async function readLockHolder(path: string): Promise<DatastoreLockHolder | null | undefined> {
  try {
    return DatastoreLockHolderSchema.safeParse(parseRecord(await readFile(path, "utf8"))).data ?? null;
  } catch (error) {
    return hasErrorCode(error, "ENOENT") ? undefined : null;
  }
}

function isRunning(holder: DatastoreLockHolder | null): boolean {
  return holder !== null && isStillRunning(holder.pid, Date.parse(holder.acquiredAt));
}

function lockPathOf(datastoreDir: string): string {
  return join(datastoreDir, ".import-writer.lock");
}

function traced() {
  return { schemaVersion: DATASTORE_EVENT_SCHEMA_VERSION, ts: new Date().toISOString() } as const;
}
