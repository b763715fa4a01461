import { datastoreGuidOf, type ImportRun, isActive } from "./import-run.ts";
import type { ImportRuns } from "./reduce-runs.ts";

/** Those that run, then those that wait, in the order of their turn. */
export function listActive(runs: ImportRuns): readonly ImportRun[] {
  const rankOf = ({ state, queuePosition = 0 }: ImportRun) => (state === "running" ? -1 : queuePosition);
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

/** Whether an import that came to nothing is still to be made good. */
export function isOpen(run: ImportRun, runs: ImportRuns): boolean {
  if (run.state === "completed" || run.isRepeated) return false;
  const isOfSame = (other: ImportRun) =>
    datastoreGuidOf(other) === datastoreGuidOf(run) ||
    (other.state === "completed" && other.datastoreName === run.datastoreName);
  return !runs.some((other) => other.startedAt > run.startedAt && isOfSame(other));
}
