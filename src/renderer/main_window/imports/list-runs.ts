import { datastoreGuidOf, type ImportRun, isActive } from "./import-run.ts";
import type { ImportRuns } from "./reduce-runs.ts";

/** Those that run, then those that wait, in the order of their turn. */
export function listActive(runs: ImportRuns): readonly ImportRun[] {
  // Of a long queue, only the places that come next are known.
  const rankOf = ({ state, queuePosition = Number.MAX_VALUE }: ImportRun) =>
    state === "running" ? -1 : queuePosition;
  return runs
    .filter(isActive)
    .toSorted((one, other) => rankOf(one) - rankOf(other) || one.startedAt - other.startedAt);
}

/** The ended imports of a vault, latest first. The window's own knowledge of one is better than what was kept. */
export function listEnded(runs: ImportRuns, kept: ImportRuns, vaultId: string): readonly ImportRun[] {
  const own = new Map(runs.map((run) => [run.importId, run]));
  const keptIds = new Set(kept.map(({ importId }) => importId));
  // What is older than the pages read so far comes with its own page.
  const since = kept.at(-1)?.startedAt ?? 0;
  const recent = runs.filter(
    (run) => run.vaultId === vaultId && !keptIds.has(run.importId) && run.startedAt >= since,
  );
  return [...recent, ...kept.map((run) => own.get(run.importId) ?? run)]
    .filter((run) => !isActive(run))
    .toSorted((one, other) => (other.endedAt ?? 0) - (one.endedAt ?? 0));
}

/** Tells of each import whether it came to nothing and is still to be made good, as none of these has done so since. */
export function findOpen(runs: ImportRuns): (run: ImportRun) => boolean {
  const latestInto = new Map<string, number>();
  const latestSuccess = new Map<string, number>();
  for (const run of runs) {
    // Further exports of an account don't make up for the one that came to nothing.
    if (run.joins) continue;
    note(latestInto, datastoreGuidOf(run), run);
    if (run.state === "completed") note(latestSuccess, run.datastoreName, run);
  }
  return (run) =>
    run.state !== "completed" &&
    !run.isRepeated &&
    (latestInto.get(datastoreGuidOf(run)) ?? 0) <= run.startedAt &&
    (latestSuccess.get(run.datastoreName) ?? 0) <= run.startedAt;
}

const note = (latest: Map<string, number>, key: string, { startedAt }: ImportRun) =>
  latest.set(key, Math.max(startedAt, latest.get(key) ?? 0));

/** So many ended imports are remembered over a restart. */
const KEPT_ENDED = 50;
/** Only the window knows what these were to read, should the application not survive them. */
const KEPT_UNFINISHED = 500;

export function chooseRemembered(runs: ImportRuns): ImportRuns {
  let ended = 0;
  let unfinished = 0;
  return runs
    .filter((run) => {
      const isUnfinished = isActive(run) || (run.state === "interrupted" && !run.isRepeated);
      return isUnfinished ? ++unfinished <= KEPT_UNFINISHED : ++ended <= KEPT_ENDED;
    })
    .map((run) => (run.state === "completed" ? withoutFiles(run) : run));
}

/** Both can name thousands, and are needed only to repeat the import. */
const withoutFiles = ({ files, options, ...run }: ImportRun): ImportRun => run;
