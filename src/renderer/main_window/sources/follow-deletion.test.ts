/*
 * Checks how the record of deletions changes with each event, for single sources and for several
 * deleted together. followDeletion returns a new record each time, so the tests can start from the
 * shared NO_DELETIONS without changing it.
 */
import { expect, it } from "vitest";
import { DatastoreEventType } from "../../../../shared/channels/datastore.ts";
import { followDeletion, NO_DELETIONS } from "./follow-deletion.ts";

const { DELETE_STARTED, DELETE_PROGRESS, DELETE_COMPLETED, DELETE_FAILED } = DatastoreEventType;
/**
 * Applies the events in turn, each to the result of the one before.
 */
const after = (...events: readonly (readonly [string, object])[]) =>
  events.reduce((deletions, [type, data]) => followDeletion(deletions, type, data), NO_DELETIONS);

it("follows each deletion from its start to its end", () => {
  const a = { datastoreGuid: "a" };
  const b = { datastoreGuid: "b" };
  const halfway = [[DELETE_STARTED, a] as const, [DELETE_PROGRESS, { ...a, percentage: 40 }] as const];
  // The start of "b" names no percentage, so it counts as 0, and "a" keeps its 40.
  expect([...after(...halfway, [DELETE_STARTED, b]).running]).toEqual([
    ["a", 40],
    ["b", 0],
  ]);
  expect(after(...halfway, [DELETE_COMPLETED, a]).running.size).toBe(0);
  expect(after(...halfway, [DELETE_FAILED, a]).running.size).toBe(0);
});

it("a refused second attempt doesn't end the first", () => {
  // A refusal sends both a start and a failure. Were they not skipped, the start would set "a"
  // back to 0 and the failure would remove it.
  const refused = { datastoreGuid: "a", blocked: true };
  const deletions = after(
    [DELETE_PROGRESS, { datastoreGuid: "a", percentage: 40 }],
    [DELETE_STARTED, refused],
    [DELETE_FAILED, refused],
  );
  expect(deletions.running.get("a")).toBe(40);
});

it("what is deleted together ends together", () => {
  const queued = { ...NO_DELETIONS, queued: new Set(["a", "b"]) };
  const progress = { completedCount: 1, totalCount: 2, currentName: "B", failedCount: 0 };
  const going = followDeletion(queued, DatastoreEventType.BULK_DELETE_PROGRESS, progress);
  // failedCount is not taken over, as only three fields are picked from the event.
  expect(going.bulk).toEqual({ completedCount: 1, totalCount: 2, currentName: "B" });
  expect(followDeletion(going, DatastoreEventType.BULK_DELETE_COMPLETED, {})).toEqual(NO_DELETIONS);
});
