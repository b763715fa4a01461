/*
 * Runs the activity query against a temporary vault that holds eight events, of which seven have
 * something to tell. The events are added in order, so their ids run from 1 to 8 and equal their
 * ctime; the expected lists of ids rely on that. Each case builds its own vault, which lets the
 * last one break the schema without disturbing the others.
 */
import { describe, expect, it } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { EVENT_TYPE_IDS } from "../../../database/vault/schema/event-tables.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeActivitiesUiQuery } from "./activities-query.ts";

type EventKind = keyof typeof EVENT_TYPE_IDS;

/**
 * Adds the event and its record in the table named after its kind. The defaults stand for a record
 * without a datastore, and values may override them.
 */
function addEvent(db: QueryConnection, kind: EventKind, ctime: number, values: object): void {
  const event = addRow(db, "event", { type: EVENT_TYPE_IDS[kind], ctime });
  addRow(db, `event_${kind}`, { event_id: event, datastore: null, datastore_guid: "", ...values });
}

function vaultOfEvents() {
  const db = tempVault();
  const datastore = addRow(db, "datastore", {
    name: "Mail",
    guid: "mail",
    datasource: addRow(db, "datasource", {}),
  });
  // No datastore goes with these names, so they can only come from the metadata.
  const gone = { metadata: JSON.stringify({ datastoreName: "Gone_mail", datasourceName: "mbox" }) };
  // This metadata is no JSON: the import must still be listed, with its datasourceName as null.
  addEvent(db, "import", 1, { datastore, added_blocks: 5, metadata: "damaged" });
  const kept = {
    metadata: JSON.stringify({
      missingParts: { count: 1, names: ["Sent"] },
      leftOut: { count: 2 },
      trigger: "reprocess",
    }),
  };
  // The only event with all three counts, and the one whose metadata has parts to be read out.
  addEvent(db, "update", 2, { datastore, added_blocks: 3, changed_blocks: 2, deleted_blocks: 1, ...kept });
  addEvent(db, "delete", 3, { ...gone, datastore_guid: "gone", deleted_blocks: 8 });
  addEvent(db, "reparse", 4, { datastore, reparsed_blocks: 7 });
  addEvent(db, "export", 5, { total_blocks: 6 });
  const rehydration = addRow(db, "event", { type: EVENT_TYPE_IDS.rehydration, ctime: 6 });
  addRow(db, "event_rehydration", { event_id: rehydration, datastores_succeeded: 0 });
  // Two events without a record of their own: the first counts because it has metadata, the second
  // is left out, which makes the total 7 rather than 8.
  addRow(db, "event", { type: EVENT_TYPE_IDS.rewind, ctime: 7, metadata: "{}" });
  addRow(db, "event", { type: EVENT_TYPE_IDS.rewind, ctime: 8 });
  return db;
}

const PAGE = { limit: 10, offset: 0 };

describe("executeActivitiesUiQuery", () => {
  it("tells what happened, the newest first", () => {
    // The offset skips event 7, so the page holds 6 down to 1. As 1 + 6 is not less than 7,
    // nothing follows, and the cursor is the id of the last row.
    const page = executeActivitiesUiQuery(vaultOfEvents(), [], [], { limit: 6, offset: 1 });
    expect(page).toMatchObject({ total: 7, hasMore: false, nextCursor: "1" });
    expect(page.rows.map(({ summary }) => summary)).toEqual([
      "Rehydration (0 datastores)",
      "Export · unknown (6 blocks)",
      "Reparse · Mail (~7)",
      "Delete · Gone_mail (-8)",
      "Update · Mail (+3 ~2 -1)",
      "Import · Mail (+5)",
    ]);
    // Event 3, compared as a whole: its 8 deleted blocks show up in the summary but must not
    // appear as a field.
    expect(page.rows[3]).toEqual({
      _id: 3,
      guid: expect.any(String),
      eventType: "delete",
      summary: "Delete · Gone_mail (-8)",
      ctime: new Date(3),
      datastoreName: "Gone_mail",
      datasourceName: "mbox",
      addedBlocks: 0,
      changedBlocks: 0,
      vaultName: null,
      datastoreGuid: "gone",
    });
    expect(page.rows[4]).toMatchObject({
      missingParts: { count: 1, names: ["Sent"] },
      leftOut: { count: 2 },
      isRepair: true,
    });
    // The import was stored with an empty datastore_guid, so the guid comes from the datastore
    // itself.
    expect(page.rows[5]).toMatchObject({ datastoreGuid: "mail", datasourceName: null });
  });

  // An empty "in" finds nothing and an empty "nin" everything. A "between" with a single bound and
  // a field that isn't known are both ignored, so all seven events remain.
  it.each([
    ["eventType", "in", ["import", "export"], [5, 1]],
    ["eventType", "in", [], []],
    ["eventType", "nin", [], [7, 6, 5, 4, 3, 2, 1]],
    ["ctime", "between", [new Date(2), new Date(3)], [3, 2]],
    ["ctime", "between", [2], [7, 6, 5, 4, 3, 2, 1]],
    ["datastoreName", "contains", "e_m", [3]],
    ["password", "eq", "x", [7, 6, 5, 4, 3, 2, 1]],
  ])("filters by %s %s %j", (field, operator, value, ids) => {
    const page = executeActivitiesUiQuery(vaultOfEvents(), [{ field, operator, value }], [], PAGE);
    expect(page.rows.map(({ _id }) => _id)).toEqual(ids);
    // The page has room for all seven events, so the total must equal the number of rows.
    expect(page.total).toBe(ids.length);
  });

  it("gives a page of the usual length where none is named", () => {
    expect(executeActivitiesUiQuery(vaultOfEvents(), [], [], {})).toMatchObject({ total: 7, hasMore: false });
  });

  it("sorts by what it shows", () => {
    const sorts = [
      { field: "datastoreName", direction: "desc" },
      { field: "addedBlocks", direction: "asc" },
    ] as const;
    const page = executeActivitiesUiQuery(vaultOfEvents(), [], sorts, { limit: 4, offset: 0 });
    // "Mail" comes before "Gone_mail", and within it 0, 3 and 5 added blocks give 4, 2, 1. Events
    // without a name follow after these four, beyond the limit.
    expect(page.rows.map(({ _id }) => _id)).toEqual([4, 2, 1, 3]);
  });

  it("answers an empty list when the vault can't be read", () => {
    const db = vaultOfEvents();
    // The join with event_type now fails, which makes the query throw.
    db.run("ALTER TABLE event_type RENAME TO gone");
    expect(executeActivitiesUiQuery(db, [], [], PAGE)).toEqual({ rows: [], total: 0, hasMore: false });
  });
});
