/*
 * Checks which blocks a search finds by their own time and how it orders them, that time coming
 * from an appointment, the block or its entry. The first group runs in a zone on either side of
 * Greenwich, since the days asked for are local while a mere date is stored as midnight UTC. The
 * last test compares short pages with the full order of 800 blocks.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeFTSSearch } from "./search-blocks.ts";
import { OWN_TIME } from "./time-condition.ts";

const DAY_MS = 24 * 60 * 60 * 1000;
const JSON_COLUMNS = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]" };

describe.each(["America/New_York", "Asia/Tokyo"])("a search in %s", (zone) => {
  let vault: QueryConnection;

  beforeEach(() => {
    // The zone must be set before the first local date is built, since new Date(2024, 5, 11, 9)
    // depends on it.
    vi.stubEnv("TZ", zone);
    vault = tempVault();
    const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
    const add = (content: string, ctime: number, values: object = {}) => {
      return addRow(vault, "block", { datastore, content, ctime, is_entry: 1, ...JSON_COLUMNS, ...values });
    };
    // It was written in January 2023, but its appointment on 11 June 2024 decides its own time.
    const dentist = add("teeth: dentist", Date.UTC(2023, 0, 9, 12));
    const type = addRow(vault, "block_date_types", { type: "startDate" });
    addRow(vault, "block_dates", { block: dentist, type, date_value: +new Date(2024, 5, 11, 9) });
    // Midnight UTC stands for the whole day of 12 June. Taken as a moment it would be 20:00 on the
    // 11th in New York, and so come before the block of 23:00.
    const transcript = add("teeth: transcript", Date.UTC(2024, 5, 12));
    // Having no time itself, a part takes that of its entry.
    add("teeth: a line of it", 0, { is_entry: 0, container: transcript });
    add("teeth: the evening before", +new Date(2024, 5, 11, 23));
    add("teeth: note", 0);
  });
  afterEach(() => vi.unstubAllEnvs());

  const find = (start: number, end: number, field = OWN_TIME) => {
    const filters = { timeRange: { start, end, field } };
    const sorts = [{ field: OWN_TIME, direction: "desc" }] as const;
    const pagination = { limit: 9, offset: 0 };
    const { data } = executeFTSSearch(vault, { database: "", query: "teeth", sorts, pagination, filters });
    return data.map(({ row }) => row.content.replace("teeth: ", ""));
  };
  // Both ends of a range count, so a day ends one millisecond before the next begins.
  const findOn = (day: number) => find(+new Date(2024, 5, day), +new Date(2024, 5, day + 1) - 1);

  it("finds entries and their parts on the day that stands beside them", () => {
    expect(findOn(11)).toEqual(["the evening before", "dentist"]);
    expect(findOn(12)).toEqual(["transcript", "a line of it"]);
    expect(findOn(13)).toEqual([]);
    const bothDays = find(+new Date(2024, 5, 11), +new Date(2024, 5, 13) - 1);
    expect(bothDays).toEqual(["transcript", "a line of it", "the evening before", "dentist"]);
    expect(find(+new Date(2024, 5, 12), Number.MAX_SAFE_INTEGER)).toEqual(["transcript", "a line of it"]);
  });

  it("does not take what has no date for old", () => {
    // The range starts at 0, the ctime of undated blocks, so a plain comparison would let them in.
    const year2010 = Date.UTC(2010, 0);
    expect(find(0, year2010)).toEqual([]);
    expect(find(0, year2010, "ctime")).toEqual([]);
    expect(find(0, Date.UTC(2024, 0), "ctime")).toEqual(["dentist"]);
  });

  it("puts it last, whatever the order", () => {
    const orderBy = (direction: "asc" | "desc") => {
      const sorts = [{ field: OWN_TIME, direction }];
      const request = { database: "", query: "teeth", sorts, pagination: { limit: 9, offset: 0 } };
      return executeFTSSearch(vault, request).data.map(({ row }) => row._id);
    };
    // 5 is the id of the undated note, the fifth block added. By its ctime of 0 it would come
    // before the others in ascending order.
    expect(orderBy("asc").at(-1)).toBe(5);
    expect(orderBy("desc").at(-1)).toBe(5);
  });
});

it("finds the newest and the oldest among very many as it does among all", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const type = addRow(vault, "block_date_types", { type: "startDate" });
  const add = (ctime: number, values: object = {}) =>
    addRow(vault, "block", { datastore, content: "tea", ctime, is_entry: 1, ...JSON_COLUMNS, ...values });
  vault.transaction(() => {
    // 600 entries, and a part for each third day, make 800 blocks. Negative days lie before 1970.
    for (let day = -300; day < 300; day += 1) {
      const entry = add(day * DAY_MS);
      if (day % 3 === 0) add(0, { is_entry: 0, container: entry });
      // They were entered long before or after.
      if (day % 7 === 0) addRow(vault, "block_dates", { block: entry, type, date_value: -day * DAY_MS });
    }
  });
  const find = (direction: "asc" | "desc", limit: number, offset: number) => {
    const sorts = [{ field: OWN_TIME, direction }];
    const request = { database: "", query: "tea", sorts, pagination: { limit, offset } };
    return executeFTSSearch(vault, request).data.map(({ row }) => row._id);
  };
  for (const direction of ["asc", "desc"] as const) {
    // A limit of 800 takes in everything and gives the order to compare with. By the rule of
    // selectAmongFirstByOwnTime its reach is 3 * 800 = 2400, too far for the shortcut, while the
    // pages below have a reach of 27 and 108.
    const all = find(direction, 800, 0);
    expect(find(direction, 9, 0)).toEqual(all.slice(0, 9));
    expect(find(direction, 9, 27)).toEqual(all.slice(27, 36));
  }
});
