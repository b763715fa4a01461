import { applyEvent, type ImportRuns } from "./reduce-runs.ts";

export type HeardEvent = readonly [channel: string, event: Parameters<typeof applyEvent>[2]];

/** As `applyEvent` for one after the other, quick enough for thousands of imports that begin or end at once. */
export function applyEvents(runs: ImportRuns, events: readonly HeardEvent[]): ImportRuns {
  const byId = new Map(runs.map((run) => [run.importId, run]));
  for (const [channel, event] of events) {
    const known = byId.get(event.importId);
    const [run] = applyEvent(known ? [known] : [], channel, event);
    if (run) byId.set(run.importId, run);
  }
  const all = [...byId.values()];
  const isChanged = all.length > runs.length || runs.some((run, index) => run !== all[index]);
  return isChanged ? [...all.slice(runs.length).toReversed(), ...all.slice(0, runs.length)] : runs;
}
