import { ExportEventType, ExportIpcChannel } from "../../../../shared/channels/export.ts";
import type {
  ExportCompleted,
  ExportFailed,
  ExportProgress,
  ExportStarted,
} from "../../../../shared/exports/export-events.ts";
import { SOURCE_FORMAT } from "../../../../shared/exports/export-format.ts";
import type { ExportOutcome, ExportStatus } from "../../../../shared/exports/export-requests.ts";
import { ask } from "../bridge/ask.ts";
import { bridge } from "../bridge/bridge.ts";
import { remembered } from "../bridge/remembered.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { fetchOperations } from "../imports/earlier-imports.ts";
import { notify } from "../notifications/notify.ts";
import { openFolder } from "../vaults/folders.ts";
import { type ExportEnd, tellExportEnd, toExportEnd } from "./describe-export-end.ts";
import { describeYield, type ExportRun } from "./export-run.ts";

const KEPT_RUNS = 20;
const READING_TIME_MS = 8_000;

/** The latest exports, newest first. They are still told of after a restart. */
export const exportRuns = remembered<readonly ExportRun[]>("exports", []);

/** Those that somebody waits for: what comes round by itself is worth a word only when it fails. */
const awaited = new Set<string>();
/** For those that the main part knows by no id. */
const stops = new Map<string, () => void>();

export function followExports(): void {
  hear<ExportStarted>(
    ExportEventType.STARTED,
    ({ exportId, vaultId, datastoreName, targetFormat, timestamp }) =>
      noteExport({
        id: exportId,
        vaultId,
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
  void settleLostExports();
}

/** The main part knows of which source it is, but not what of it was chosen. */
export function awaitExport(id: string, name: string): void {
  awaited.add(id);
  changeExport(id, { name });
}

/** Shows work whose progress nobody tells. */
export function noteExport(run: ExportRun, stop?: () => void): void {
  if (stop) stops.set(run.id, stop);
  exportRuns.set((runs) => [run, ...runs.filter(({ id }) => id !== run.id)].slice(0, KEPT_RUNS));
}

export const forgetExports = (isGone: (run: ExportRun) => boolean): void =>
  exportRuns.set((runs) => (runs.some(isGone) ? runs.filter((run) => !isGone(run)) : runs));

export function endExport(id: string, end: Partial<ExportRun>): void {
  const run = exportRuns.value.find((each) => each.id === id);
  // One that was stopped fails a moment later.
  if (!run || (run.state === "stopped" && end.state === "failed")) return;
  stops.delete(id);
  changeExport(id, end);
  tellEnd({ ...run, ...end });
}

export async function stopExport(id: string): Promise<void> {
  const stop = stops.get(id);
  if (stop) stop();
  else await ask<ExportOutcome>(ExportIpcChannel.CANCEL_EXPORT, { exportId: id });
}

function tellEnd(run: ExportRun): void {
  const { id, name, state, folder } = run;
  const isAwaited = awaited.delete(id);
  const end = tellExportEnd(run);
  if (state === "failed") notify("error", `“${name}” could not be exported. ${end}`.trim());
  if (state !== "done" || !isAwaited) return;
  notify(end ? "warning" : "success", `Exported “${name}”: ${describeYield(run)}. ${end}`.trim(), {
    duration: READING_TIME_MS,
    ...(folder && { action: { label: "Show folder", run: () => void openFolder(folder) } }),
  });
}

function hear<Data>(channel: string, listener: (data: Data) => void): void {
  bridge.on<PushedEvent<Data>>(channel, ({ data }) => listener(data));
}

function changeExport(id: string, change: Partial<ExportRun>): void {
  exportRuns.set((runs) => runs.map((run) => (run.id === id ? { ...run, ...change } : run)));
}

/** Those that the application was closed on, or whose end the page has missed. */
async function settleLostExports(): Promise<void> {
  const lost = exportRuns.value.filter(({ state }) => state === "running");
  // The first page of a start has to wait for seconds until the main part can tell, and mostly that is how they ended.
  if (!isReloaded()) for (const { id } of lost) changeExport(id, { state: "interrupted" });
  for (const { id } of lost) {
    const status = await ask<ExportStatus | null>(ExportIpcChannel.GET_STATUS, { exportId: id }).catch(
      () => null,
    );
    changeExport(id, status ? { state: "running" } : await findEnd(id));
  }
}

function isReloaded(): boolean {
  const [navigation] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  return navigation?.type === "reload";
}

async function findEnd(exportId: string): Promise<ExportEnd> {
  const filters = [{ field: "_id", operator: "eq", value: exportId }];
  const found = await fetchOperations({ types: ["export"], filters, limit: 1 }).catch(() => undefined);
  const end = found?.data[0] && toExportEnd(found.data[0]);
  return end && end.state !== "running" ? end : { state: "interrupted" };
}
