/** ISO texts, which sort by time. */
export interface TimeBounds {
  earliestCreated?: string | undefined;
  latestCreated?: string | undefined;
  earliestUpdated?: string | undefined;
  latestUpdated?: string | undefined;
}

const DAY_MS = 86_400_000;

export function mergeTimeBounds(left: TimeBounds, right: TimeBounds): TimeBounds {
  return {
    earliestCreated: earliest(left.earliestCreated, right.earliestCreated),
    latestCreated: latest(left.latestCreated, right.latestCreated),
    earliestUpdated: earliest(left.earliestUpdated, right.earliestUpdated),
    latestUpdated: latest(left.latestUpdated, right.latestUpdated),
  };
}

export function dateSpanDays({ earliestCreated, latestCreated }: TimeBounds): number {
  if (!earliestCreated || !latestCreated) return 0;
  return Math.round((Date.parse(latestCreated) - Date.parse(earliestCreated)) / DAY_MS);
}

function earliest(left: string | undefined, right: string | undefined): string | undefined {
  return left && right ? (left < right ? left : right) : (left ?? right);
}

function latest(left: string | undefined, right: string | undefined): string | undefined {
  return left && right ? (left > right ? left : right) : (left ?? right);
}
