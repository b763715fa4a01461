/*
 * Checks that dates which only name a day are filtered and sorted by that day in the user's zone,
 * although they are stored as midnight in UTC. The whole suite runs once west and once east of
 * Greenwich, because a mistake shifts such dates in opposite directions. Blocks are added with
 * chosen times and then looked up by the start of a local day in May 2024.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { UiFilterOperator } from "../../../../../shared/data-grid/ui-records.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";
import { findBlocksUiPosition } from "./block-positions.ts";

afterEach(() => vi.unstubAllEnvs());

/**
 * Months count from 0, so 4 is May, and day 0 is the last of April. It must be called inside a
 * test, once the zone is set.
 */
const startOfDay = (day: number) => new Date(2024, 4, day).getTime();

describe.each(["America/Los_Angeles", "Asia/Tokyo"])("in %s", (zone) => {
  let vault: ReturnType<typeof tempVault>;

  // Uses the vault's single datastore. The names in dates must be among the types that beforeEach
  // adds, or the lookup finds no row.
  const add = (content: string, time: number, dates: Readonly<Record<string, number>> = {}) => {
    const datastore = vault.get<{ _id: number }>("SELECT _id FROM datastore")!._id;
    const json = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]" };
    const block = addRow(vault, "block", { datastore, content, ctime: time, mtime: time, ...json });
    for (const [name, date_value] of Object.entries(dates)) {
      const type = vault.get<{ _id: number }>("SELECT _id FROM block_date_types WHERE type = ?", name)!._id;
      addRow(vault, "block_dates", { block, type, date_value });
    }
    return block;
  };
  const find = (field: string, operator: UiFilterOperator, day: number) => {
    const filters = [{ field, operator, value: startOfDay(day) }];
    // Sorting by id returns the contents in the order in which they were added.
    const { rows } = executeBlocksUiQuery(vault, filters, [{ field: "_id", direction: "asc" }], {});
    return rows.map(({ content }) => content);
  };

  beforeEach(() => {
    // The zone is set before any date of the test is built, as local times depend on it.
    vi.stubEnv("TZ", zone);
    vault = tempVault();
    addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
    for (const type of ["startDate", "endDate"]) addRow(vault, "block_date_types", { type });
  });

  it("finds and orders events of whole days by their own date", () => {
    const addEvent = (content: string, startDate: number, endDate: number) =>
      add(content, 0, { startDate, endDate });
    // Taken literally, the holiday would begin at 17:00 on April 30 in Los Angeles, ahead of the
    // evening event, and at 9:00 on May 1 in Tokyo, behind the morning one. As a day it begins at
    // local midnight, between the two. The last event has a start of 0, which is a real date here
    // and not a missing one.
    const ids = [
      addEvent("the evening before", +new Date(2024, 3, 30, 23), +new Date(2024, 3, 30, 23, 30)),
      addEvent("holiday", Date.UTC(2024, 4, 1), Date.UTC(2024, 4, 2)),
      addEvent("the same morning", +new Date(2024, 4, 1, 1), +new Date(2024, 4, 1, 2)),
      addEvent("New Year 1970", 0, Date.UTC(1970, 0, 2)),
    ];
    expect(find("startDate", "gte", 1)).toEqual(["holiday", "the same morning"]);
    expect(find("startDate", "lt", 1)).toEqual(["the evening before", "New Year 1970"]);
    // The holiday's end on May 2 doesn't matter to a filter on startDate.
    expect(find("startDate", "gte", 2)).toEqual([]);
    const sorts = [{ field: "startDate", direction: "asc" }] as const;
    const inOrder = [ids[3], ids[0], ids[1], ids[2]];
    const { rows } = executeBlocksUiQuery(vault, [], sorts, {});
    expect(rows.map(({ _id }) => _id)).toEqual(inOrder);
    // The position of a block must agree with its place in the list.
    expect(inOrder.map((id) => findBlocksUiPosition(vault, String(id), [], sorts).offset)).toEqual([
      0, 1, 2, 3,
    ]);
  });

  // With an hour's length the end already shows that this is no whole day. With no length both
  // dates fall on midnight in UTC, and only the entry's is_all_day can tell.
  it.each([3_600_000, 0])("takes a meeting that begins with a day in Greenwich for what it is", (length) => {
    const start = Date.UTC(2024, 4, 1);
    const meeting = add("meeting", 0, { startDate: start, endDate: start + length });
    const entity = { type: "Event", properties: { is_all_day: false } };
    vault.run(
      "UPDATE block SET is_entry = 1, metadata = ? WHERE _id = ?",
      JSON.stringify({ entity }),
      meeting,
    );
    // The meeting's own local day: May 1 in Tokyo, but April 30 in Los Angeles, written as day 0.
    // Were it taken for a whole day, it would move to May 1 there and the next line would fail.
    const day = new Date(start).getDate() === 1 ? 1 : 0;
    expect(find("startDate", "lt", day + 1)).toEqual(["meeting"]);
    expect(find("startDate", "lt", day)).toEqual([]);
  });

  // Both times of a block are set to the same value, so one list of expectations serves both
  // fields.
  it.each(["createdTime", "editedTime"])("finds what only has a day by its %s", (field) => {
    add("undated", 0);
    add("the evening before", +new Date(2024, 3, 30, 23));
    add("a day's note", Date.UTC(2024, 4, 1));
    add("the same morning", +new Date(2024, 4, 1, 1));
    expect(find(field, "gte", 1)).toEqual(["a day's note", "the same morning"]);
    // A time of 0 means undated here: it is missing from what lies before May 1 and is found by
    // isNull alone.
    expect(find(field, "lt", 1)).toEqual(["the evening before"]);
    expect(find(field, "lt", 2)).toHaveLength(3);
    expect(find(field, "isNull", 0)).toEqual(["undated"]);
  });
});
