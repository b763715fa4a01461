import { expect, it } from "vitest";
import { EVENT_TYPE_IDS } from "../../../../database/vault/schema/event-tables.ts";
import { addRow, tempVault } from "../../../../database/vault/testing/temp-vault.ts";
import { findReconstructableTip } from "./find-reconstructable-tip.ts";
import { queryDatastoreHistory } from "./query-datastore-history.ts";
import { VERIFIER_VERSION } from "./verification-marker.ts";

function openVault() {
  const vault = tempVault();
  let ctime = 0;
  const addEvent = (type: keyof typeof EVENT_TYPE_IDS, values: object = {}) => {
    ctime += 1;
    const eventId = addRow(vault, "event", { guid: `import-${ctime}`, type: EVENT_TYPE_IDS[type], ctime });
    return addRow(vault, `event_${type}`, { event_id: eventId, datastore_guid: "mail", ...values });
  };
  const list = (...args: [limit?: number, cursor?: string, reader?: never]) => {
    const [limit = 10, cursor, reader] = args;
    return queryDatastoreHistory(vault, "mail", limit, cursor, reader);
  };
  return { addEvent, list, vault };
}

const proven = (verifiedAt: number, verdict = "v2-invertibility", verifier_version = VERIFIER_VERSION) => ({
  verdict,
  verified_at: verifiedAt,
  verifier_version,
});

it("tells of each event what can be done with it", () => {
  const { addEvent, list, vault } = openVault();
  addEvent("import", { event_sequence: 1, added_blocks: 3, ...proven(9) });
  addEvent("update", { event_sequence: 2, ...proven(5) });
  addEvent("update", { event_sequence: 4, ...proven(9, "legacy-consistency") });
  addEvent("update", { event_sequence: null, no_package: 1 });
  addEvent("update", { event_sequence: 5, ...proven(9, "v2-invertibility", "0") });
  addEvent("rewind", { event_sequence: 6, ...proven(9) });
  addRow(vault, "event_import", {
    event_id: addRow(vault, "event", { guid: "x", type: 1, ctime: 99 }),
    datastore_guid: "chats",
  });
  const first = { eventType: "import", addedBlocks: 3, previousSequence: null, verified: true };
  expect(list().rows).toMatchObject([
    { eventSequence: 6, previousSequence: 5, retentionTier: "live", verdictFresh: true },
    { eventSequence: 5, previousSequence: 4, retentionTier: "live", verdictFresh: false },
    { eventSequence: null, previousSequence: null, hasPackage: false, reconstructible: false },
    { eventSequence: 4, previousSequence: 2, retentionTier: "legacy", reconstructible: false },
    { eventSequence: 2, previousSequence: 1, retentionTier: "live", verdictFresh: false },
    { eventSequence: 1, ...first, retentionTier: "reconstructible", reconstructible: true },
  ]);
  // Everything that happens to a datastore can have changed what was proven.
  addEvent("delete", { deleted_blocks: 2 });
  addEvent("delete");
  addEvent("delete");
  expect(list(1).rows).toMatchObject([{ eventType: "delete", eventSequence: null, hasPackage: false }]);
  expect(list().rows.map(({ verdictFresh }) => verdictFresh)).not.toContain(true);
  expect(findReconstructableTip(vault, "mail")).toBe(6);
  expect(findReconstructableTip(vault, "letters")).toBeNull();
});

it("goes through a long history page by page", () => {
  const { addEvent, list } = openVault();
  for (let event = 1; event <= 101; event += 1) addEvent("update", { event_sequence: event });
  expect(list(0).rows).toHaveLength(1);
  const page = list(500, "nonsense");
  expect(page).toMatchObject({ hasMore: true, nextCursor: "2" });
  expect(page.rows).toHaveLength(100);
  const rest = list(500, page.nextCursor);
  expect(rest.rows).toMatchObject([{ eventSequence: 1 }]);
  expect(rest).toMatchObject({ hasMore: false });
  expect(rest).not.toHaveProperty("nextCursor");
});

it("adds what else is known of an import, and does without", () => {
  const { addEvent, list, vault } = openVault();
  addEvent("import", { event_sequence: 1 });
  const quality = { vault_id: "1", datastore_guid: "mail", datasource_name: "", analysis_type: "" };
  addRow(vault, "import_quality", { correlation_id: "import-1", overall_grade: "B", ...quality });
  const getOperation = (id: string) => ({ status: `end of ${id}`, duration_ms: 5 });
  const known = { grade: "B", durationMs: 5, operationStatus: "end of import-1" };
  expect(list(1, undefined, { getOperation } as never).rows).toMatchObject([known]);
  const broken = () => {
    throw new Error("no such table");
  };
  vault.run("DROP TABLE import_quality");
  const unknown = { grade: null, durationMs: null, operationStatus: null };
  expect(list(1, undefined, { getOperation: broken } as never).rows).toMatchObject([unknown]);
});
