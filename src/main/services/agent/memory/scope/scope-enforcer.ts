/*
 * Compares a request with a conversation's lock, one dimension at a time, and gives back the
 * resulting lock with the dimensions that were narrowed or rejected. Both sides are first brought
 * to the same form, in which null means no restriction and id lists are sorted texts without
 * duplicates. The comparisons rely on that form. Nothing is stored here; the caller has to keep
 * the result.
 */
import { isDeepStrictEqual } from "node:util";
import { intersectIdLists, type ScopeParams } from "./scope-params.ts";
import type { ThreadScopeLock } from "./thread-scope-lock.ts";

/**
 * Rule ids are left out because a request cannot name them; intersectScope carries them over from
 * the lock unchanged.
 */
type Boundaries = Omit<ThreadScopeLock, "createdAt" | "updatedAt" | "ruleIds">;
export type LockDimension = keyof Boundaries;
type TimeRange = NonNullable<Boundaries["timeRange"]>;

export interface ScopeIntersectionResult {
  /** Whether nothing was asked for beyond the lock. */
  readonly allowed: boolean;
  /** The lock from now on. Where too much was asked for, it stays as it was. */
  readonly narrowed: ThreadScopeLock;
  readonly reason?: string;
  readonly narrowedDimensions: readonly LockDimension[];
  readonly rejectedDimensions: readonly LockDimension[];
}

interface Meeting<Boundary> {
  readonly boundary: Boundary | null;
  readonly outcome: "kept" | "narrowed" | "rejected";
}

/** What a conversation may read only ever becomes less. */
export const ScopeEnforcer = {
  createInitialLock(params: ScopeParams): ThreadScopeLock {
    const now = new Date().toISOString();
    return { ...toBoundaries(params), createdAt: now, updatedAt: now };
  },

  intersectScope(lock: ThreadScopeLock, params: ScopeParams): ScopeIntersectionResult {
    const asked = toBoundaries(params);
    const meetings = {
      datastoreIds: meet(lock.datastoreIds, asked.datastoreIds, findAllowedIds),
      datasourceIds: meet(lock.datasourceIds, asked.datasourceIds, findAllowedIds),
      tagIds: meet(lock.tagIds, asked.tagIds, findAllowedIds),
      projectId: meet(lock.projectId, asked.projectId, (locked, id) => (id === locked ? id : undefined)),
      timeRange: meet(lock.timeRange, asked.timeRange, findAllowedRange),
    };
    // The order of the keys above sets the order in the reason text, as in "projectId, timeRange".
    const dimensions = Object.keys(meetings) as LockDimension[];
    const narrowedDimensions = dimensions.filter((name) => meetings[name].outcome === "narrowed");
    const rejectedDimensions = dimensions.filter((name) => meetings[name].outcome === "rejected");
    const allowed = rejectedDimensions.length === 0;
    return {
      allowed,
      narrowed: {
        ...(lock.ruleIds && { ruleIds: lock.ruleIds }),
        datastoreIds: meetings.datastoreIds.boundary,
        datasourceIds: meetings.datasourceIds.boundary,
        tagIds: meetings.tagIds.boundary,
        projectId: meetings.projectId.boundary,
        timeRange: meetings.timeRange.boundary,
        createdAt: lock.createdAt,
        updatedAt: narrowedDimensions.length > 0 ? new Date().toISOString() : lock.updatedAt,
      },
      ...(!allowed && { reason: `Scope widening rejected on: ${rejectedDimensions.join(", ")}` }),
      narrowedDimensions,
      rejectedDimensions,
    };
  },
};

function toBoundaries({
  datastoreIds,
  datasourceIds,
  tagIds,
  projectId,
  timeRange,
}: ScopeParams): Boundaries {
  return {
    datastoreIds: toLockedIds(datastoreIds),
    datasourceIds: toLockedIds(datasourceIds),
    tagIds: toLockedIds(tagIds),
    projectId: projectId === undefined ? null : String(projectId),
    timeRange: toLockedRange(timeRange),
  };
}

/** Also what names nothing limits a conversation: to nothing. */
function toLockedIds(ids: ScopeParams["datastoreIds"] = []): string[] | null {
  // Ids become texts before duplicates go, so 1 and "1" are one id. An empty or missing list gives
  // null, no limit, while [0] stays as ["0"].
  return ids.length > 0 ? [...new Set(ids.map(String))].sort() : null;
}

function toLockedRange({ start, end }: TimeRange = {}): TimeRange | null {
  // Bounds that are missing, NaN or infinite are dropped, and so is the field. If no bound is
  // left, the range is no restriction.
  const range = { ...(Number.isFinite(start) && { start }), ...(Number.isFinite(end) && { end }) };
  return Object.keys(range).length > 0 ? range : null;
}

function meet<Boundary>(
  locked: Boundary | null,
  asked: Boundary | null,
  findAllowed: (locked: Boundary, asked: Boundary) => Boundary | undefined,
): Meeting<Boundary> {
  // A request that says nothing about a dimension keeps the lock's limit. This comes first, so two
  // nulls count as kept and not as narrowed.
  if (asked === null) return { boundary: locked, outcome: "kept" };
  if (locked === null) return { boundary: asked, outcome: "narrowed" };
  const allowed = findAllowed(locked, asked);
  if (allowed === undefined) return { boundary: locked, outcome: "rejected" };
  // Needs both sides in the same order: ["b", "a"] was sorted beforehand and so equals a locked
  // ["a", "b"], which leaves updatedAt as it is.
  return { boundary: allowed, outcome: isDeepStrictEqual(allowed, locked) ? "kept" : "narrowed" };
}

function findAllowedIds(locked: readonly string[], asked: readonly string[]): readonly string[] | undefined {
  // All or nothing: for a and c against a lock of a and b, one of two ids is found, so the request
  // is rejected rather than cut down to a.
  return intersectIdLists(asked, locked).length === asked.length ? asked : undefined;
}

/** A bound that is not asked for is the lock's. */
function findAllowedRange(locked: TimeRange, asked: TimeRange): TimeRange | undefined {
  const { start = -Infinity, end = Infinity } = locked;
  // The asked bounds override the lock's: a start of 120 on a lock from 100 to 200 gives 120 to
  // 200.
  const range = toLockedRange({ ...locked, ...asked });
  const isWithin = (asked.start ?? start) >= start && (asked.end ?? end) <= end;
  // Being within the bounds is not enough. A start of 300 lies above the locked 100 and asks for
  // no end, so it passes the check above, but with the lock's end of 200 nothing is left.
  const isEmpty = (range?.start ?? start) > (range?.end ?? end);
  return range && isWithin && !isEmpty ? range : undefined;
}
