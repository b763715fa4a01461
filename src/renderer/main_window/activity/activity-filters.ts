import type { ActivityFeedRequest } from "../../../main/services/vault/dashboard/dashboard-records.ts";

/** What of the history is shown, as the address says it. */
export interface ActivityFilters {
  /** The name of an event, or `CHANGES_BY_ASSISTANTS`. */
  readonly kind?: string;
  /** A datastore's `_id`. */
  readonly source?: string;
  /** How many days, of which today is the last. */
  readonly since?: string;
}

/** No event of the vault is called so. */
export const CHANGES_BY_ASSISTANTS = "by-assistants";

/** The vault's record of events leaves these out, so that they are asked for apart. */
export const REWINDS = "rewind";

/** The latest time that the main part can compare with. */
const NEVER_MS = 8.64e15;

export function toFeedFilters(
  { kind, source, since }: ActivityFilters,
  now = new Date(),
): NonNullable<ActivityFeedRequest["filters"]> {
  const days = Number(since);
  const firstDay = new Date(now.getFullYear(), now.getMonth(), now.getDate() - days + 1);
  return {
    ...(kind && { eventTypes: [kind] }),
    ...(Number.isInteger(Number(source)) && source && { datastoreId: Number(source) }),
    ...(days > 0 && { dateRange: { start: firstDay.getTime(), end: NEVER_MS } }),
  };
}
