import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { z } from "zod";
import { parseRecord } from "../../../../../shared/values.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { listRewinds } from "../retention/prune-link-inputs.ts";
import { listRewindCommitMarkerFiles } from "./rewind-journal.ts";

const PauseSchema = z.object({
  /** They go on if the datastore stays as it was. */
  tasksToPause: z.array(z.string()).readonly(),
  /** They go on if it has gone back. */
  tasksToContinue: z.array(z.string()).readonly(),
  /** How many rewinds the datastore had before: with one more, it has gone back. */
  rewindCount: z.int(),
});
type Pause = z.infer<typeof PauseSchema>;

export type ScheduleChanges = Partial<Pick<Pause, "tasksToPause" | "tasksToContinue">>;

type PausedVault = Pick<UserVault, "path" | "connect">;

const FILENAME = ".rewind-paused-schedules.json";
const RETRY_MS = 50;

/**
 * Keeps schedules from taking out again what a rewind brings back. They are paused before it begins, and go on if it comes
 * to nothing; those that an earlier one has paused can go on after it. Until its end a file tells of that, so that the next
 * start can see to it if the application was killed.
 */
export class SchedulePauses {
  readonly #logger: NamedLogger;
  /** The GUIDs of the datastores whose rewinds are still to end. */
  readonly #open = new Set<string>();

  constructor(logger: NamedLogger) {
    this.#logger = logger;
  }

  /** The schedules that would take out again what comes back to a datastore. */
  listRunning(datastoreGuid: string): string[] {
    const tasks = findService(ServiceTokens.SchedulerSubsystem)?.getTasksByKind("import") ?? [];
    return tasks
      .filter(({ enabled, actionInput: { datastoreId, firstImportId } }) => {
        // Until its first import is done, a datastore is known by that.
        return enabled && [datastoreId, firstImportId].includes(datastoreGuid);
      })
      .map(({ id }) => id);
  }

  /** Whether it fails or not, the caller calls `end` later on. */
  async begin(
    vault: PausedVault,
    datastoreGuid: string,
    { tasksToPause: wanted = [], tasksToContinue = [] }: ScheduleChanges,
    signal: AbortSignal,
  ): Promise<void> {
    const scheduler = findService(ServiceTokens.SchedulerSubsystem);
    // An earlier rewind may have left some paused, of which only its file tells.
    await this.settle(vault, datastoreGuid);
    const tasksToPause = wanted.filter((taskId) => scheduler?.getTask(taskId)?.enabled);
    if (!scheduler || tasksToPause.length + tasksToContinue.length === 0) return;
    this.#open.add(datastoreGuid);
    const rewindCount = countRewinds(vault, datastoreGuid);
    await writePause(vault, datastoreGuid, { tasksToPause, tasksToContinue, rewindCount });
    for (const taskId of tasksToPause) await scheduler.disableTask(taskId);
    if (tasksToPause.length > 0) await this.#dropWaitingUpdates(datastoreGuid, tasksToPause, signal);
  }

  /** Gives the schedules that go on. */
  async end(vault: PausedVault, datastoreGuid: string): Promise<readonly string[]> {
    return this.#open.delete(datastoreGuid) ? this.settle(vault, datastoreGuid) : [];
  }

  /** For a datastore whose rewind has ended, or was interrupted. Gives the schedules that go on. Never fails. */
  async settle(vault: PausedVault, datastoreGuid: string): Promise<readonly string[]> {
    if (this.#open.has(datastoreGuid)) return [];
    try {
      const path = pathOf(vault, datastoreGuid);
      const pause = await readPause(path);
      // An interrupted rewind may still be brought to its end.
      if (!pause || (await listRewindCommitMarkerFiles(folderOf(vault, datastoreGuid))).length > 0) return [];
      const hasGoneBack = countRewinds(vault, datastoreGuid) > pause.rewindCount;
      const continued = await resume(hasGoneBack ? pause.tasksToContinue : pause.tasksToPause);
      await rm(path, { force: true });
      return continued;
    } catch (error) {
      const details = { datastoreGuid, error: messageOf(error) };
      this.#logger.warn("[DatastoreSubsystem] Schedules stay paused until the next start", details);
      return [];
    }
  }

  /** One that has its turn in the vault already goes on: the rewind is refused then. */
  async #dropWaitingUpdates(
    datastoreGuid: string,
    taskIds: readonly string[],
    signal: AbortSignal,
  ): Promise<void> {
    const imports = findService(ServiceTokens.ImportV2Subsystem);
    const scheduler = findService(ServiceTokens.SchedulerSubsystem);
    for (;;) {
      signal.throwIfAborted();
      const importId = imports?.findImportInto(datastoreGuid);
      if (importId) {
        const { scheduleTaskId } = imports?.findInput(importId)?.metadata ?? {};
        const status = imports?.handleGetStatus({ importId });
        const isWaiting = status?.waitingOnGate || status?.stage === "queued";
        if (!isWaiting || !scheduleTaskId || !taskIds.includes(scheduleTaskId)) return;
        this.#logger.info("[DatastoreSubsystem] A scheduled update gives way to a rewind", { importId });
        if (!(await imports?.handleCancelImport({ importId }))?.success) return;
      } else {
        // A run that has just begun is about to ask for its update.
        if (!taskIds.some((taskId) => scheduler?.isTaskExecuting(taskId))) return;
        await wait(RETRY_MS, undefined, { signal });
      }
    }
  }
}

/** Fails when one of them can't go on. Those that were deleted meanwhile are left out. */
async function resume(taskIds: readonly string[]): Promise<readonly string[]> {
  const scheduler = findService(ServiceTokens.SchedulerSubsystem);
  // One that is closing knows its tasks no longer.
  if (!scheduler || scheduler.isShuttingDown) throw new Error("The scheduler is not there");
  const known = taskIds.filter((taskId) => scheduler.getTask(taskId));
  for (const taskId of known) await scheduler.enableTask(taskId);
  return known;
}

const writePause = (vault: PausedVault, datastoreGuid: string, pause: Pause): Promise<unknown> =>
  AtomicOperations.atomicWrite(pathOf(vault, datastoreGuid), JSON.stringify(pause));

async function readPause(path: string): Promise<Pause | undefined> {
  const text = await readFile(path, "utf8").catch(() => undefined);
  return PauseSchema.safeParse(parseRecord(text)).data;
}

const countRewinds = (vault: PausedVault, datastoreGuid: string): number =>
  listRewinds(vault.connect(), datastoreGuid).length;

const folderOf = ({ path }: PausedVault, datastoreGuid: string): string =>
  join(path, "datastores", datastoreGuid);

const pathOf = (vault: PausedVault, datastoreGuid: string): string =>
  join(folderOf(vault, datastoreGuid), FILENAME);
