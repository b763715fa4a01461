import { ImportRunEventType, V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { ImportStarted } from "../../../../shared/imports/import-events.ts";
import type { ImportInput } from "../../../../shared/imports/import-input.ts";
import { ask } from "../bridge/ask.ts";
import { bridge } from "../bridge/bridge.ts";
import { remembered } from "../bridge/remembered.ts";
import { Store } from "../bridge/store.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { writeLog } from "../bridge/write-log.ts";
import { applyEvents, type HeardEvent } from "./apply-events.ts";
import { fetchOperations, fetchRun, toRun } from "./earlier-imports.ts";
import { datastoreGuidOf, type ImportRun, isActive } from "./import-run.ts";
import { putAsideImported } from "./inbox/put-aside-imported.ts";
import { chooseRemembered, listActive } from "./list-runs.ts";
import { applyStatus, changeRun, type ImportRuns, RUN_CHANNELS } from "./reduce-runs.ts";
import { tellEnd } from "./tell-end.ts";

const CHECK_INTERVAL_MS = 2_000;
/** Thousands of imports can begin or end at once: the window shows what has come of that a few times a second. */
const GATHERED_MS = 100;
/** So many that wait are asked about each time: the next in line, and as many others in turns. */
const CHECKED_IN_LINE = 20;

/** Tells after a restart why an import failed. The browser writes it with a delay: the main part knows how they are. */
const rememberedRuns = remembered<ImportRuns>("import-runs", []);

let allRuns: ImportRuns = rememberedRuns.value.filter(isToldWhole);

/** Those that were under way when an earlier page was left, until the main part has told how they are. */
const untold = new Set(allRuns.filter(isActive).map(({ importId }) => importId));

/** The imports of all vaults that the window has heard of. */
export const runStore = new Store<ImportRuns>(listTold());

function listTold(): ImportRuns {
  return untold.size === 0 ? allRuns : allRuns.filter(({ importId }) => !untold.has(importId));
}

/** What the window of an earlier version remembers of completed imports is less than the vault knows. */
function isToldWhole({ state, outcome }: ImportRun): boolean {
  return state !== "completed" || outcome?.entries !== undefined;
}

/** Not taken in yet. */
let heard: HeardEvent[] = [];

/** Those of which the main part knew nothing any more when it was last asked. */
const missed = new Set<string>();

/** Among those that are far from their turn. */
let lastChecked: string | undefined;

export function followImports(): void {
  for (const channel of RUN_CHANNELS) {
    bridge.on<PushedEvent<HeardEvent[1]>>(channel, ({ data }) => {
      if (heard.push([channel, data]) === 1) setTimeout(listRuns, GATHERED_MS);
    });
  }
  const check = () => {
    checkQuietRuns()
      .catch((error) => writeLog("warn", "The state of the imports could not be read", { error }))
      .finally(() => setTimeout(check, CHECK_INTERVAL_MS));
  };
  check();
}

/** With all that was heard by now. */
export function listRuns(): ImportRuns {
  update((runs) => runs);
  return runStore.value;
}

interface AcceptedImport {
  readonly importId: string;
  readonly input: ImportInput;
}

export const noteStart = (importId: string, input: ImportInput, more?: Partial<ImportRun>): void =>
  noteStarts([{ importId, input }], more);

/** Shows imports as soon as they are accepted: the main part's news of them may take a moment. */
export function noteStarts(accepted: readonly AcceptedImport[], more: Partial<ImportRun> = {}): void {
  const inputs = new Map(accepted.map(({ importId, input }) => [importId, input]));
  // The latest comes first, and these are to stand in their order.
  const events = accepted.toReversed().map(toStartedEvent);
  update((runs) =>
    applyEvents(runs, events).map((run) => {
      const input = inputs.get(run.importId);
      if (!input) return run;
      const { datastoreDescription: description, source, metadata } = input;
      const { isFromForm = false, takesOutMissing = false } = input;
      const files = source.type === "files" && { files: source.files.map(({ path }) => path) };
      const { joins, leftOut } = metadata ?? {};
      return {
        ...run,
        description,
        isByHand: true,
        isFromForm,
        takesOutMissing,
        ...files,
        ...(joins && { joins }),
        ...(leftOut && { leftOut }),
        ...more,
      };
    }),
  );
}

function toStartedEvent({ importId, input }: AcceptedImport): HeardEvent {
  const { vaultId = "", datastoreId: datastoreGuid, datasourceName, datastoreName, source } = input;
  const started: ImportStarted = {
    importId,
    vaultId,
    timestamp: Date.now(),
    pluginId: datasourceName,
    datasourceName,
    datastoreName,
    ...(datastoreGuid && { datastoreGuid }),
    isUpdate: datastoreGuid !== undefined,
    isReparse: input.forceReparse === true,
    source: "path" in source ? source.path : "",
    priorityTier: "manual",
  };
  return [ImportRunEventType.IMPORT_STARTED, started];
}

/** Has a schedule or another service do an update that the person wants now. The request is answered at its end. */
export async function updateByHand<Answer>(
  datastoreGuid: string | undefined,
  request: () => Promise<Answer>,
): Promise<Answer> {
  const askedAt = Date.now();
  try {
    return await request();
  } finally {
    for (const run of listRuns()) {
      const isIts = datastoreGuidOf(run) === datastoreGuid && run.startedAt >= askedAt;
      if (isIts) noteRun(run.importId, { isByHand: true });
    }
  }
}

export function noteRun(importId: string, change: Partial<ImportRun>): void {
  untold.delete(importId);
  update((runs) => changeRun(runs, importId, change));
}

export const forgetRuns = (isGone: (run: ImportRun) => boolean): void =>
  update((runs) => (runs.some(isGone) ? runs.filter((run) => !isGone(run)) : runs));

function update(change: (runs: ImportRuns) => ImportRuns): void {
  const before = allRuns;
  const events = heard;
  heard = [];
  for (const [, { importId }] of events) untold.delete(importId);
  const runs = change(events.length > 0 ? applyEvents(before, events) : before);
  if (runs === before) return;
  allRuns = runs;
  runStore.set(listTold());
  const stateBefore = new Map(before.map(({ importId, state }) => [importId, state]));
  const turned = runs.filter(({ importId, state }) => state !== stateBefore.get(importId));
  for (const run of turned) if (!isActive(run)) void tellEnd(run);
  const imported = turned.filter(({ state, isByHand }) => state === "completed" && isByHand);
  if (imported.length > 0) void putAsideImported(imported, runs);
  // Progress comes several times a second, and is asked for anew after a reload.
  const isNews =
    turned.length > 0 ||
    runs.length < before.length ||
    runs.some(({ isRepeated, isByHand }, index) => {
      const earlier = before[index];
      return isRepeated !== earlier?.isRepeated || isByHand !== earlier?.isByHand;
    });
  if (isNews) rememberedRuns.set(chooseRemembered(runs));
}

/** Asks about the imports that say nothing: those that wait, and those whose end the page may have missed. */
async function checkQuietRuns(): Promise<void> {
  update((runs) => runs);
  const now = Date.now();
  // Nothing of these is shown yet, so none has to wait for its turn.
  const isHidden = ({ importId }: ImportRun) => untold.has(importId);
  const active = listActive(allRuns);
  const hidden = active.filter(isHidden);
  const quiet = active.filter((run) => !isHidden(run) && now - run.heardAt > CHECK_INTERVAL_MS);
  const others = quiet.splice(CHECKED_IN_LINE);
  const first = others.findIndex(({ importId }) => importId === lastChecked) + 1;
  const chosen = others.slice(first, first + CHECKED_IN_LINE);
  lastChecked = chosen.at(-1)?.importId;
  for (const { importId, vaultId } of [...hidden, ...quiet, ...chosen]) {
    const status = await ask(V2TestIpcChannel.GET_STATUS, { importId });
    if (status) {
      untold.delete(importId);
      update((runs) => applyStatus(runs, status));
    } else if (missed.delete(importId)) {
      await settleMissedRun(importId, vaultId);
    } else {
      // The news of its end may still be on its way.
      missed.add(importId);
    }
  }
}

async function settleMissedRun(importId: string, vaultId: string): Promise<void> {
  const found = await fetchRun(vaultId, importId).catch(() => fetchWithoutVault(importId));
  update((runs) => runs);
  const run = allRuns.find((each) => each.importId === importId);
  if (!run || !isActive(run)) return;
  const {
    state = "interrupted",
    endedAt = run.heardAt,
    error,
    outcome,
    datastoreId,
    datastoreGuid,
    // One that is said to run still was cut off with the application.
  } = found && !isActive(found) ? found : {};
  noteRun(importId, {
    state,
    endedAt,
    isStopping: false,
    isAsleep: false,
    ...(error && { error }),
    ...(outcome && { outcome }),
    ...(datastoreId !== undefined && { datastoreId }),
    ...(datastoreGuid && { datastoreGuid }),
  });
}

/** Its vault may be out of reach by now. How the import ended is known all the same. */
async function fetchWithoutVault(importId: string): Promise<ImportRun | undefined> {
  const filters = [{ field: "_id", operator: "eq", value: importId }];
  const [operation] = (await fetchOperations({ filters, limit: 1 })).data;
  return operation && toRun(operation);
}
