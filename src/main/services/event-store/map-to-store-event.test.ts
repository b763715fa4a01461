/*
 * Checks how a bus event becomes a row: which id it is filed under, which references are copied
 * out, where vault and duration come from, and what is kept of awkward payloads. Each case builds
 * a real bus event and looks at the mapped row, without a database.
 */
import { expect, it } from "vitest";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import { mapToStoreEvent } from "./map-to-store-event.ts";

function map(domainType: string, data: unknown, metadata = {}) {
  const event = { type: "any", category: "SYSTEM", severity: "info", correlationId: "bus-1" };
  return mapToStoreEvent(createBusEvent({ ...event, data, metadata }), domainType);
}

// Run ids win over datastore ids, and an empty one is passed over, so the second case falls
// through to "run-1". A datastore id of 0 still counts, while null gives way to the guid. Inbox
// events, deletions and prunings keep the correlation of the bus.
it.each([
  ["import-1", "import.completed", { importId: "import-1", executionId: "run-1" }],
  ["run-1", "agent.tool.result", { importId: "", executionId: "run-1", runId: "run-2" }],
  ["bus-1", "inbox.import.completed", { importId: "import-1" }],
  ["bus-1", "datastore.delete.started", { datastoreId: 7 }],
  ["bus-1", "datastore.tail-prune.completed", { datastoreGuid: "guid-1" }],
  ["7", "datastore.created", { datastoreId: 7, datastoreGuid: "guid-1" }],
  ["0", "datastore.created", { datastoreId: 0 }],
  ["guid-1", "datastore.created", { datastoreId: null, datastoreGuid: "guid-1" }],
  ["bus-1", "vault.opened", undefined],
])("files under %s an event of type %s with %o", (correlation, domainType, data) => {
  expect(map(domainType, data).correlation).toBe(correlation);
});

it("copies references out of the payload and its own list of them", () => {
  const data = {
    vaultId: null,
    runId: "run-1",
    threadId: "outer",
    note: 1,
    refs: { threadId: "inner", runMode: "live" },
  };
  // The nested list is copied last, so its thread id replaces the outer one. Null is kept, as only
  // undefined is skipped, and "note" is no reference.
  expect(JSON.parse(map("agent.step.started", data).refs!)).toEqual({
    vaultId: null,
    runId: "run-1",
    threadId: "inner",
    runMode: "live",
  });
  expect(map("agent.step.started", { note: 1, refs: ["runMode"] }).refs).toBeNull();
});

it("takes the vault and the duration from the payload where the publisher names none", () => {
  const data = { vaultId: "vault-1", durationMs: 5 };
  expect(map("import.completed", data)).toMatchObject({
    source: "unknown",
    vault_id: "vault-1",
    duration_ms: 5,
  });
  // What the publisher states in the metadata wins over the payload.
  expect(map("import.completed", data, { vaultId: "vault-2", source: "import" })).toMatchObject({
    source: "import",
    vault_id: "vault-2",
  });
});

it("keeps what errors say, and fails on no payload", () => {
  // An Error's message isn't enumerable, so plain JSON.stringify would keep the code alone.
  const error = Object.assign(new Error("No space"), { code: "ENOSPC" });
  expect(JSON.parse(map("import.failed", { error }).data!)).toMatchObject({
    error: { message: "No space", code: "ENOSPC" },
  });
  const hostile = {
    toJSON() {
      throw new Error("Not now");
    },
  };
  // A payload that throws while being serialised leaves a note in its place, and the event is
  // still stored.
  expect(map("import.failed", { hostile }).data).toBe('{"unserializable":"Not now"}');
  expect(map("import.failed", { size: 5n }).data).toBe('{"size":"5"}');
  expect(map("import.failed", null).data).toBeNull();
});

it("keeps nothing of a file that an assistant outside writes", () => {
  const args = { path: "a.md", content: "Dear diary" };
  const { data } = map("agent.external.tool.requested", { toolName: "fs_workspace_write", args });
  expect(JSON.parse(data!).args).toMatchObject({ path: "a.md", contentBytes: 10, contentRedacted: true });
  expect(data).not.toContain("Dear diary");
});
