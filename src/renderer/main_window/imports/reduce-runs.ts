/*
 * Keeps the list of import runs up to date from events and from statuses asked for. An event is
 * looked up in a table by its channel and turned into a change of the run with its `importId`,
 * which is made on the spot if it isn't known yet. Times decide what counts: progress older than
 * what was last heard is dropped, and an ending gives way only to a later one. Nothing is changed
 * in place; runs and lists are replaced by new ones, or handed back as they are when an event
 * changes nothing.
 */
import { ImportRunEventType, ImportV2EventType } from "../../../../shared/channels/import.ts";
import { PDF } from "../../../../shared/datasources/sources/pdf.ts";
import type { ImportStatus } from "../../../../shared/imports/import-acknowledgment.ts";
import type {
  ImportCompleted,
  ImportFailed,
  ImportInterrupted,
  ImportProgress,
  ImportStarted,
} from "../../../../shared/imports/import-events.ts";
import { nameSource } from "../../../../shared/reading/name-source.ts";
import { type ImportRun, isActive } from "./import-run.ts";
import { isWholePath } from "./recognise-export.ts";
import { overallProgress } from "./run-progress.ts";

/** Latest first. */
export type ImportRuns = readonly ImportRun[];

/** What all events of imports have in common. */
interface AnyImportEvent {
  readonly importId: string;
  readonly vaultId: string;
  /**
   * When the event was sent, not when it arrived. The order of events is judged by this.
   */
  readonly timestamp: number;
}

/**
 * `never` lets functions for different events stand in one table. In return the compiler doesn't
 * check that a channel brings the event its function expects.
 */
type Change = (run: ImportRun, event: never) => ImportRun;

const CHANGES: Readonly<Record<string, Change>> = {
  [ImportRunEventType.IMPORT_STARTED]: describe,
  [ImportRunEventType.UPDATE_STARTED]: describe,
  [ImportRunEventType.REPARSE_STARTED]: describe,
  [ImportRunEventType.IMPORT_PROGRESS]: advance,
  // Leaves `heardAt` alone, so progress sent shortly before the sleep but arriving after this
  // still counts, and ends the sleep in the list.
  [ImportV2EventType.SUSPENDED]: (run) => (isActive(run) ? { ...run, isAsleep: true } : run),
  [ImportV2EventType.RESUMED]: (run) => ({ ...run, isAsleep: false }),
  [ImportRunEventType.IMPORT_COMPLETED]: complete,
  [ImportRunEventType.UPDATE_COMPLETED]: complete,
  [ImportRunEventType.REPARSE_COMPLETED]: complete,
  [ImportRunEventType.IMPORT_FAILED]: fail,
  [ImportRunEventType.UPDATE_FAILED]: fail,
  [ImportRunEventType.REPARSE_FAILED]: fail,
  [ImportRunEventType.IMPORT_CANCELLED]: cancel,
  [ImportRunEventType.REPARSE_CANCELLED]: cancel,
};

/**
 * Taken from the table, so a channel added there is listed here as well.
 */
export const RUN_CHANNELS = Object.keys(CHANGES);

/**
 * Events come in bursts and can be late, doubled or out of order. Each is complete by itself; what has ended never runs
 * again.
 */
export function applyEvent(runs: ImportRuns, channel: string, event: AnyImportEvent): ImportRuns {
  const change = CHANGES[channel];
  if (!change) return runs;
  const { importId, vaultId, timestamp } = event;
  const known = runs.find((run) => run.importId === importId);
  const run = known ?? {
    importId,
    vaultId,
    operation: operationOf(channel),
    state: "waiting",
    datastoreName: "",
    datasourceName: "",
    startedAt: timestamp,
    heardAt: timestamp,
  };
  const next = change(run, event as never);
  // The same array tells callers that nothing has changed. A run that is new has to be added even
  // if the event left it as it was.
  if (next === run && known) return runs;
  return known ? runs.map((each) => (each === known ? next : each)) : [next, ...runs];
}

/** What the main part answers about an import that waits or runs. */
export function applyStatus(runs: ImportRuns, status: ImportStatus): ImportRuns {
  const { importId, stage, progress, queuePosition, waitingOnGate } = status;
  return runs.map((run) => {
    // An answer can arrive after the import has ended, and must not set it running again.
    if (run.importId !== importId || !isActive(run)) return run;
    return move(run, { stage, progress, queuePosition, waitingOnGate });
  });
}

export const changeRun = (runs: ImportRuns, importId: string, change: Partial<ImportRun>): ImportRuns =>
  runs.map((run) => (run.importId === importId ? { ...run, ...change } : run));

function operationOf(channel: string): ImportRun["operation"] {
  // "update:done" gives "update". Whatever begins with neither of the two words counts as an
  // import.
  const [operation] = channel.split(":", 1);
  return operation === "update" || operation === "reparse" ? operation : "import";
}

function describe(run: ImportRun, event: ImportStarted): ImportRun {
  const { datastoreId, source, isReparse, isUpdate, priorityTier, timestamp } = event;
  // State and `heardAt` stay out of this, so a start that arrives after the end adds names and
  // source without reviving the run. A continued first import remains an import, even if the event
  // calls it an update.
  return {
    ...run,
    ...namesOf(run, event),
    operation: isReparse ? "reparse" : isUpdate && !run.isContinuation ? "update" : "import",
    startedAt: Math.min(run.startedAt, timestamp),
    // Several files bear the name of the first, and what comes from no file that of its kind.
    source: isWholePath(source) ? source : "",
    ...(datastoreId !== undefined && { datastoreId }),
    ...(priorityTier === "auto" && { isScheduled: true }),
  };
}

function advance(run: ImportRun, event: ImportProgress): ImportRun {
  if (!isActive(run) || event.timestamp < run.heardAt) return run;
  const { message, blocksProcessed, totalBlocks, timestamp } = event;
  // 0 of 12 is told as "0/12", but without a total, or with a total of 0, the message stands.
  const counted =
    blocksProcessed !== undefined && totalBlocks ? `${blocksProcessed}/${totalBlocks}` : message;
  return { ...move(run, event), message: counted, heardAt: timestamp, isAsleep: false };
}

/** To where the import has got, which is never further back than it was. */
function move(
  run: ImportRun,
  where: Pick<ImportProgress, "stage" | "progress" | "queuePosition" | "waitingOnGate">,
): ImportRun {
  const { stage, queuePosition, waitingOnGate: waitsForVault = false } = where;
  // With 23.5 reached, a report that comes to less leaves 23.5. Stage, queue position and the wait
  // for the vault do follow the report, and a position it doesn't mention is cleared.
  const progress = Math.max(run.progress ?? 0, overallProgress(stage, where.progress));
  return {
    ...run,
    stage,
    progress,
    queuePosition,
    waitsForVault,
    state: stage === "queued" ? "waiting" : "running",
  };
}

function complete(run: ImportRun, event: ImportCompleted): ImportRun {
  // Without a datastore in the event, the id known from before stays. A total duration of 0 counts
  // as not measured, and `durationMs` is taken.
  const { statistics, durationMs, datastore } = event;
  return end(run, event, {
    state: "completed",
    ...(datastore && { datastoreId: datastore._id }),
    outcome: {
      ...(statistics.entries && { entries: statistics.entries }),
      files: countFiles(run, event),
      // Without the time for which it waited.
      durationMs: statistics.timing.totalDuration || durationMs,
      ...(statistics.missingParts && { missingParts: statistics.missingParts }),
      ...(statistics.leftOut && { leftOut: statistics.leftOut }),
    },
  });
}

function countFiles({ operation }: ImportRun, { datasourceName, statistics }: ImportCompleted): number {
  // The documents themselves, of which is told already.
  if (datasourceName === PDF.id) return 0;
  // If an update finds 40 files of which 3 are new, it tells of 3; a first import of the same
  // would tell of 40. Without figures on resources it is 0.
  const { total = 0, added = 0 } = statistics.resources ?? {};
  // A newer export brings those again that are there already.
  return operation === "update" ? added : total;
}

function fail(run: ImportRun, event: ImportFailed | ImportInterrupted): ImportRun {
  const { error, stage } = event;
  // The mere presence of `reason` marks an interruption. A plain failure has an error and a stage
  // instead.
  if (!("reason" in event)) return end(run, event, { state: "failed", error, stage });
  // A source that is no whole path doesn't replace the one known, and a block count of 0 is kept
  // as 0.
  const { datastoreId, source, blockCount } = event;
  return end(run, event, {
    state: "interrupted",
    isRepeated: false,
    ...(datastoreId !== undefined && { datastoreId }),
    ...(source && isWholePath(source) && { source }),
    ...(blockCount !== undefined && { keptBlocks: blockCount }),
  });
}

function cancel(run: ImportRun, event: AnyImportEvent): ImportRun {
  return end(run, event, { state: "cancelled" });
}

function end(
  run: ImportRun,
  event: AnyImportEvent & Partial<ImportFailed>,
  result: Partial<ImportRun> & Pick<ImportRun, "state">,
): ImportRun {
  const { timestamp } = event;
  // The same ending heard twice, or an older one arriving late, changes nothing. A later one wins,
  // so an interruption sent at 40 replaces a cancellation sent at 5.
  if (run.endedAt !== undefined && timestamp <= run.endedAt) return run;
  return {
    ...run,
    ...namesOf(run, event),
    ...result,
    heardAt: timestamp,
    endedAt: timestamp,
    isStopping: false,
    isAsleep: false,
  };
}

/** An event can know less than those before it. */
function namesOf(run: ImportRun, event: Partial<ImportFailed>) {
  // Empty names fall back to those known. `nameSource` is then run on names it has already dealt
  // with, so it must leave its own results as they are.
  return {
    datastoreName: nameSource(event.datastoreName || run.datastoreName),
    datasourceName: event.datasourceName || run.datasourceName,
    ...(event.datastoreGuid && { datastoreGuid: event.datastoreGuid }),
    ...(event.inboxDispatched && { isFromInbox: true }),
  };
}
