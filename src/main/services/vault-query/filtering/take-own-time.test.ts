import { sql } from "kysely";
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import {
  buildOwnTimeCondition,
  OWN_TIME,
  passesTime,
  readTimeBound,
} from "../../data-grid/queries/time-condition.ts";
import type { MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { takeOwnTime } from "./take-own-time.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

it("finds the blocks of a week and of many years as a look at each of them does", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const type = addRow(vault, "block_date_types", { type: "startDate" });
  const add = (ctime: number, values: object = {}) =>
    addRow(vault, "block", { datastore, ctime, is_entry: 1, ...values });
  vault.transaction(() => {
    for (let day = -300; day < 300; day += 1) {
      const entry = add(day * DAY_MS + (day % 2));
      add(0, { is_entry: 0, container: entry });
      // They were entered long before or after.
      if (day % 3 === 0) addRow(vault, "block_dates", { block: entry, type, date_value: -day * DAY_MS });
    }
  });
  const find = (condition: MaybeCondition) => {
    const query = sql<{ _id: number }>`SELECT _id FROM block WHERE ${condition!} ORDER BY _id`;
    return vault.all(query.compile(vault.compose)).map(({ _id }) => _id);
  };
  for (const [from, to] of [
    ["1970-03-02T00:00:00+02:00", "1970-03-08T23:59:59+02:00"],
    ["1969-12-30T00:00:00-05:00", "1970-01-02T23:59:59-05:00"],
    ["1970-03-02T23:00:00-09:00", "1970-03-08T01:00:00+12:00"],
    ["1969-04-01T00:00:00Z", "1970-09-01T00:00:00Z"],
  ] as const) {
    const bounds = [readTimeBound(OWN_TIME, "gte", from), readTimeBound(OWN_TIME, "lte", to)];
    const found = find(takeOwnTime(vault, bounds).isInTime);
    expect(found.length).toBeGreaterThan(5);
    expect(found).toEqual(find(buildOwnTimeCondition(bounds)));
  }
});

it("takes a day that has begun for what comes next", () => {
  const bound = readTimeBound(OWN_TIME, "gte", "2024-06-11T15:00:00-07:00");
  const times = [Date.UTC(2024, 5, 10), Date.UTC(2024, 5, 11), Date.UTC(2024, 5, 11, 21)];
  expect(times.map((time) => passesTime(time, bound))).toEqual([false, true, false]);
});
