/*
 * Checks that a lock accepts equal or narrower requests and rejects wider ones. The cases share
 * one lock, which works because intersectScope returns a new object and leaves its input alone.
 */
import { expect, it } from "vitest";
import { ScopeEnforcer } from "./scope-enforcer.ts";
import type { ScopeParams } from "./scope-params.ts";

/**
 * The fixed times replace the real ones, so that a changed updatedAt stands out. The time field is
 * given to show that a lock does not keep it.
 */
const LOCK = {
  ...ScopeEnforcer.createInitialLock({
    datastoreIds: ["b", "a", "a"],
    projectId: 7,
    timeRange: { start: 100, end: 200, field: "mtime" },
  }),
  createdAt: "then",
  updatedAt: "then",
};

it("locks a conversation to what its first request names", () => {
  expect(LOCK).toEqual({
    datastoreIds: ["a", "b"],
    datasourceIds: null,
    tagIds: null,
    projectId: "7",
    timeRange: { start: 100, end: 200 },
    createdAt: "then",
    updatedAt: "then",
  });
});

it.each<[ScopeParams, object]>([
  [{}, {}],
  [{ datastoreIds: ["b", "a"], projectId: "7", timeRange: { start: 100, end: 200 } }, {}],
  [{ datastoreIds: ["b"] }, { datastoreIds: ["b"] }],
  [{ tagIds: [5, 3] }, { tagIds: ["3", "5"] }],
  [{ timeRange: { start: 120, end: 180 } }, { timeRange: { start: 120, end: 180 } }],
  [{ timeRange: { start: 120 } }, { timeRange: { start: 120, end: 200 } }],
])("a conversation stays as it is or becomes narrower with %j", (params, changes) => {
  const result = ScopeEnforcer.intersectScope(LOCK, params);
  const { updatedAt, ...narrowed } = result.narrowed;
  const { updatedAt: before, ...boundaries } = LOCK;
  expect(result.allowed).toBe(true);
  expect(narrowed).toEqual({ ...boundaries, ...changes });
  expect(result.narrowedDimensions).toEqual(Object.keys(changes));
  // Asking for what the lock already says, even in another order, must not count as a change.
  expect(updatedAt === before).toBe(Object.keys(changes).length === 0);
});

it.each<[ScopeParams, string]>([
  [{ datastoreIds: ["a", "c"] }, "datastoreIds"],
  [{ timeRange: { start: 150, end: 250 }, projectId: 8 }, "projectId, timeRange"],
  [{ timeRange: { start: 300 } }, "timeRange"],
])("a conversation never reads more, whatever is asked: %j", (params, dimensions) => {
  // The first case fails for "c" although "a" is allowed. In the last, a start of 300 meets the
  // lock's end of 200, which leaves an empty range.
  expect(ScopeEnforcer.intersectScope(LOCK, params)).toMatchObject({
    allowed: false,
    narrowed: LOCK,
    reason: `Scope widening rejected on: ${dimensions}`,
  });
});
