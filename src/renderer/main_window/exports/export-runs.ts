/*
 * Keeps the list of recent exports and brings it up to date from the events of the main part. Each
 * change goes through the remembered list, whose subscription rebuilds the visible store without
 * the runs that are still in doubt. At the start, listeners are registered first; then recorded
 * operations are merged in, and the state of those thought to be running is asked for. Ends that
 * arrive as events also lead to notices, whereas ends found at the start change the list silently.
 */
import { ExportEventType, ExportIpcChannel } from "../../../../shared/channels/export.ts";
import type { UiOperation } from "../../../../shared/data-grid/ui-operation.ts";
import type { UiFilter } from "../../../../shared/data-grid/ui-records.ts";
import type {
  ExportCompleted,
  ExportFailed,
  ExportProgress,
  ExportStarted,
} from "../../../../shared/exports/export-events.ts";
import { SOURCE_FORMAT } from "../../../../shared/exports/export-format.ts";
import { ask, askForOutcome } from "../bridge/ask.ts";
import { bridge } from "../bridge/bridge.ts";
import { remembered } from "../bridge/remembered.ts";
import { Store } from "../bridge/store.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { fetchOperations } from "../imports/earlier-imports.ts";
import { notify } from "../notifications/notify.ts";
import { openFolder } from "../vaults/folders.ts";
import { type ExportEnd, tellExportEnd, toExportEnd } from "./describe-export-end.ts";
import { describeYield, type ExportRun } from "./export-run.ts";

/**
 * Limits both the remembered list and each request for recorded operations.
 */
const KEPT_RUNS = 20;
const READING_TIME_MS = 8_000;

/** The browser writes with a delay, and exports go on without a page: this only adds to what the main part tells. */
const remembering = remembered<readonly ExportRun[]>("exports", []);

/** Those that ran when an earlier page was left, until the main part has told whether they still do. */
const untold = new Set(remembering.value.filter(({ state }) => state === "running").map(({ id }) => id));

/** The latest exports, newest first. */
export const exportRuns = new Store(listTold());
// The one way by which changes reach the visible store. Code here should set the remembered list,
// never the store itself.
remembering.subscribe(() => exportRuns.set(listTold()));

function listTold(): readonly ExportRun[] {
  // Runs in doubt are hidden and not removed, so they reappear in their place once changeExport
  // has cleared them.
  return remembering.value.filter(({ id }) => !untold.has(id));
}

/** Those that somebody waits for: what comes round by itself is worth a word only when it fails. */
const awaited = new Set<string>();
/** For those that the main part knows by no id. */
const stops = new Map<string, () => void>();

export function followExports(): void {
  // A started export is put in as a whole, while the later events only change the entry with its
  // id.
  hear<ExportStarted>(
    ExportEventType.STARTED,
    ({ exportId, datastoreName, targetFormat, timestamp, vaultId, datastoreGuid, isPartial }) =>
      noteExport({
        id: exportId,
        vaultId,
        datastoreGuid,
        isPartial,
        name: datastoreName,
        state: "running",
        startedAt: timestamp,
        ...(targetFormat === SOURCE_FORMAT && { isAsImported: true }),
      }),
  );
  hear<ExportProgress>(ExportEventType.PROGRESS, ({ exportId, percent }) =>
    changeExport(exportId, { percent }),
  );
  hear<ExportCompleted>(ExportEventType.COMPLETED, ({ exportId, outputPath, statistics, problems }) =>
    endExport(exportId, {
      state: "done",
      folder: outputPath,
      documents: statistics.filesCreated,
      bytes: statistics.totalBytes,
      missingDocuments: statistics.missingDocuments,
      missingFiles: statistics.missingFiles,
      problems,
    }),
  );
  hear<ExportFailed>(ExportEventType.FAILED, ({ exportId, error }) =>
    endExport(exportId, { state: "failed", problems: [error.message] }),
  );
  hear<{ readonly exportId: string }>(ExportEventType.CANCELLED, ({ exportId }) =>
    endExport(exportId, { state: "stopped" }),
  );
  // Comes after the listeners, so that an event arriving while the records are being fetched is
  // still heard.
  void takeUpExports();
}

/** The main part knows of which source it is, but not what of it was chosen. */
export function awaitExport(id: string, name: string): void {
  awaited.add(id);
  // Replaces the source's name with what was chosen. It only touches a run that is already listed,
  // as changeExport adds none.
  changeExport(id, { name });
}

/** Shows one whose beginning and end the main part tells nobody but its caller. */
export function noteExport(run: ExportRun, stop?: () => void): void {
  // With a callback, stopExport calls it instead of asking the main part to cancel.
  if (stop) stops.set(run.id, stop);
  // Taking out an entry with the same id first keeps ids unique. When 20 are kept and a new one
  // comes, the oldest falls off the end.
  remembering.set((runs) => [run, ...runs.filter(({ id }) => id !== run.id)].slice(0, KEPT_RUNS));
}

/**
 * Hands back the very same array if no run matches, so that nothing is replaced without need.
 */
export const forgetExports = (isGone: (run: ExportRun) => boolean): void =>
  remembering.set((runs) => (runs.some(isGone) ? runs.filter((run) => !isGone(run)) : runs));

export function endExport(id: string, end: Partial<ExportRun>): void {
  // Read before the change, because both the check below and the notice need the run as it was. An
  // id that isn't listed is ignored, without a notice.
  const run = remembering.value.find((each) => each.id === id);
  // One that was stopped fails a moment later.
  if (!run || (run.state === "stopped" && end.state === "failed")) return;
  stops.delete(id);
  changeExport(id, end);
  tellEnd({ ...run, ...end });
}

export async function stopExport(id: string): Promise<void> {
  const stop = stops.get(id);
  // Neither way sets the state here. That is left to endExport, when the end is reported.
  if (stop) stop();
  else await askForOutcome(ExportIpcChannel.CANCEL_EXPORT, { exportId: id });
}

function tellEnd(run: ExportRun): void {
  const { id, name, state, folder } = run;
  // Deleting also tells whether the id was there. It happens before any return, so the mark is
  // used up however the export ends.
  const isAwaited = awaited.delete(id);
  const end = tellExportEnd(run);
  if (state === "failed") notify("error", `“${name}” could not be exported. ${end}`.trim());
  // A failure has been announced by now, whether awaited or not. A stopped export stays silent,
  // and a completed one is told only to those who wait for it.
  if (state !== "done" || !isAwaited) return;
  // With something missing, the text from tellExportEnd turns the notice into a warning and is
  // added to it. Without, trim removes the space left at the end.
  notify(end ? "warning" : "success", `Exported “${name}”: ${describeYield(run)}. ${end}`.trim(), {
    duration: READING_TIME_MS,
    ...(folder && { action: { label: "Show folder", run: () => void openFolder(folder) } }),
  });
}

function hear<Data>(channel: string, listener: (data: Data) => void): void {
  bridge.on<PushedEvent<Data>>(channel, ({ data }) => listener(data));
}

function changeExport(id: string, change: Partial<ExportRun>): void {
  // Any news settles the doubt. This has to come before the set, since the subscription rebuilds
  // the visible list from what is still untold.
  untold.delete(id);
  remembering.set((runs) => runs.map((run) => (run.id === id ? { ...run, ...change } : run)));
}

/** What the main part tells of the exports that began before this page. */
async function takeUpExports(): Promise<void> {
  const operations = await fetchExports([]);
  const known = new Set(remembering.value.map(({ id }) => id));
  // Runs that are remembered already are left as they are, which keeps a name given by
  // awaitExport.
  const others = operations.filter(({ _id }) => !known.has(_id)).map(toExportRun);
  // Must precede the set below, or these would show as running before anybody has asked whether
  // they are.
  for (const { id, state } of others) if (state === "running") untold.add(id);
  remembering.set((runs) => {
    const all = [...runs, ...others].sort((one, other) => other.startedAt - one.startedAt);
    return all.slice(0, KEPT_RUNS);
  });
  const running = operations.filter(({ status }) => status === "running").map(({ _id }) => _id);
  // Joins the running ones on record with those remembered as running, each id once. It is also a
  // copy, so changeExport can delete from untold during the loop.
  for (const id of new Set([...running, ...untold])) {
    // A rejected question counts like an answer without a status: the end is then looked up in the
    // records.
    const status = await ask(ExportIpcChannel.GET_STATUS, { exportId: id }).catch(() => null);
    changeExport(id, status ? { state: "running" } : await findEnd(id));
  }
}

function toExportRun(operation: UiOperation): ExportRun {
  const { _id: id, vaultId, datastoreName, datastoreGuid, isPartial, startedAt } = operation;
  // The converted start time is a number because the merged list is sorted by subtraction.
  return {
    id,
    vaultId: vaultId ?? "",
    name: datastoreName ?? "",
    ...(datastoreGuid && { datastoreGuid }),
    isPartial,
    startedAt: Number(startedAt),
    ...toExportEnd(operation),
  };
}

async function findEnd(exportId: string): Promise<ExportEnd> {
  const [operation] = await fetchExports([{ field: "_id", operator: "eq", value: exportId }]);
  const end = operation && toExportEnd(operation);
  // Gets here only when the main part gave no status. A record that still says "running" is
  // therefore out of date and counts as interrupted, just as a missing one does.
  return end && end.state !== "running" ? end : { state: "interrupted" };
}

/** The latest first. */
async function fetchExports(filters: readonly UiFilter[]): Promise<readonly UiOperation[]> {
  // A failure becomes an empty list. That matters for takeUpExports, which is started without
  // anybody to catch a rejection.
  const found = await fetchOperations({ types: ["export"], filters, limit: KEPT_RUNS }).catch(
    () => undefined,
  );
  return found?.data ?? [];
}
