/*
 * Turns a chosen plan into a running or scheduled export. An export of one source goes through the
 * export channels, which answer with an id that is then awaited. An export of several things runs
 * as a materialize action instead, and here the run is noted, awaited and ended by hand. Both ways
 * use the same options for people, and both hand the run's name to awaitExport.
 */
import { ExportIpcChannel } from "../../../../shared/channels/export.ts";
import type { FormatChoice } from "../../../../shared/exports/export-format.ts";
import type { ExportOptions } from "../../../../shared/exports/export-options.ts";
import type { ExportStartRequest } from "../../../../shared/exports/export-requests.ts";
import type { MaterializeOutput } from "../../../main/services/collections/materialize/create-materialize-action.ts";
import { ask } from "../bridge/ask.ts";
import { runAction } from "../bridge/run-action.ts";
import { countOf } from "../formats/numbers.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import type { ExportRun } from "./export-run.ts";
import { awaitExport, endExport, noteExport } from "./export-runs.ts";
import type { ExportPlan } from "./plan-export.ts";

export interface ChosenOutput {
  readonly path: string;
  readonly grantId: string | undefined;
  /** The source of which an update would take in what is exported there. */
  readonly takenInBy: string | undefined;
}

/** As people want to read and find it. Other callers keep a file for each tree, with all that the vault knows of it. */
const FOR_PEOPLE: ExportOptions = {
  documentPer: "entry",
  markdownProjection: { frontmatter: { mode: "short" } },
};

/**
 * A plan with a datastore is of one source. The union is split by that property alone, so a new
 * kind of plan without it lands in OfSeveral.
 */
type OfOneSource = Extract<ExportPlan, { datastore: unknown }>;
type OfSeveral = Exclude<ExportPlan, OfOneSource>;

/** Answers once the export runs. */
export async function startExport(
  plan: OfOneSource,
  format: FormatChoice,
  { path, grantId }: ChosenOutput,
): Promise<void> {
  // The grant is left out of the request if the chosen output has none, rather than sent as
  // undefined.
  const { exportId } = await ask(ExportIpcChannel.START_EXPORT, {
    ...toRequest(plan, format, path),
    ...(grantId && { outputPathGrantId: grantId }),
  });
  awaitExport(exportId, plan.name);
}

/**
 * Sends what startExport would send, kept as the schedule's exportConfig, so that both give the
 * same files. It answers once the schedule is created, and awaits no run.
 */
export async function scheduleExport(
  plan: OfOneSource,
  format: FormatChoice,
  { path }: ChosenOutput,
  cronExpression: string,
): Promise<void> {
  const { name } = plan.datastore;
  await ask(ExportIpcChannel.CREATE_EXPORT_SCHEDULE, {
    name: `Export of “${name}”`,
    cronExpression,
    timezone: "local",
    enabled: true,
    exportConfig: toRequest(plan, format, path),
  });
}

/** Goes on by itself: its end is told as that of every export. */
export function exportSeveral({ name, selectors }: OfSeveral, vaultId: string, path: string): void {
  // Made here, not by the main process, because the run must be noted before the action begins.
  // The action gets the same id as exportId.
  const id = crypto.randomUUID();
  const control = new AbortController();
  const run = { id, vaultId, name, isOfSeveral: true, state: "running", startedAt: Date.now() } as const;
  // The callback ties the noted run to this action: calling it aborts the signal that runAction
  // was given.
  noteExport(run, () => control.abort());
  awaitExport(id, name);
  const options = { label: name, ...FOR_PEOPLE };
  const input = { vaultId, selectors, outputPath: path, exportId: id, options };
  // An aborted action that rejects first becomes "failed" and is then told as "stopped", without a
  // problem. One that still finished before the abort took hold stays "done".
  runAction<MaterializeOutput>("export.materialize", input, control.signal)
    .then(describe, (error: unknown) => fail(explainBriefly(error)))
    .then((end) =>
      endExport(id, control.signal.aborted && end.state === "failed" ? { state: "stopped" } : end),
    );
}

const fail = (problem: string): Partial<ExportRun> => ({ state: "failed", problems: [problem] });

/**
 * Entries that vanished count as missing documents, too. With 2 missing, 1 tombstoned and
 * missingDocuments at 4, the run tells of 7, and its problems begin with "3 entries no longer in
 * the vault."
 */
function describe(written: MaterializeOutput): Partial<ExportRun> {
  if (!written.success) return fail(written.message ?? "It is closed to you.");
  const { accounting, warnings, documentCount, missingDocuments, missingFiles, rootPath: folder } = written;
  const vanished = accounting.missing + accounting.tombstoned;
  return {
    state: "done",
    folder,
    documents: documentCount,
    missingDocuments: missingDocuments + vanished,
    missingFiles,
    problems: [
      ...(vanished > 0 ? [`${countOf(vanished, "entry", "entries")} no longer in the vault.`] : []),
      ...warnings.map(({ message }) => message),
    ],
  };
}

const toRequest = (
  { datastore, selection }: OfOneSource,
  targetFormat: FormatChoice,
  outputPath: string,
): ExportStartRequest => ({
  datastoreId: datastore.guid,
  datastoreName: datastore.name,
  targetFormat,
  outputPath,
  options: FOR_PEOPLE,
  ...(selection && { selection }),
});
