import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

const day = (text: string) => new Date(`${text}T00:00`).getTime();

const APPOINTMENTS: Readonly<Record<string, readonly [start: string, rule?: object]>> = {
  "dentist in June": ["2024-06-11"],
  "dentist in May": ["2024-05-11"],
  "journey from May": ["2024-05-28"],
  "choir on Fridays": ["2020-03-06", { FREQ: "WEEKLY", BYDAY: "FR" }],
  "choir until May": ["2020-03-06", { FREQ: "WEEKLY", BYDAY: "FR", UNTIL: "20240531T215959Z" }],
  "choir from July": ["2024-07-05", { FREQ: "WEEKLY", BYDAY: "FR" }],
  "course of ten": ["2024-01-05", { FREQ: "WEEKLY", COUNT: "10" }],
  "shift on Mondays and Thursdays": ["2024-01-01", { FREQ: "WEEKLY", BYDAY: "MO,TH", INTERVAL: "2" }],
  "stand-up on workdays": ["2024-01-01", { FREQ: "WEEKLY", BYDAY: "MO,TU,WE,TH,FR" }],
  "stand-up until the 20th": ["2024-01-01", { FREQ: "WEEKLY", BYDAY: "MO,TU,WE,TH,FR", UNTIL: "20240620" }],
  "last Friday of a month": ["2024-01-26", { FREQ: "MONTHLY", BYDAY: "-1FR" }],
  "birthday in June": ["1985-06-28", { FREQ: "YEARLY" }],
  "journey each June": ["2020-06-14", { FREQ: "YEARLY" }],
  "birthday in November": ["1985-11-30", { FREQ: "YEARLY" }],
  "Labour Day": ["2000-09-04", { FREQ: "YEARLY", BYDAY: "1MO", BYMONTH: "9" }],
};

it.each([
  [
    "a month",
    ["2024-06-01", "2024-07-01"],
    [
      "dentist in June",
      "journey from May",
      "choir on Fridays",
      "shift on Mondays and Thursdays",
      "stand-up on workdays",
      "stand-up until the 20th",
      "last Friday of a month",
      "birthday in June",
      "journey each June",
    ],
  ],
  [
    "a Thursday",
    ["2024-06-20", "2024-06-21"],
    [
      "shift on Mondays and Thursdays",
      "stand-up on workdays",
      "stand-up until the 20th",
      "journey each June",
    ],
  ],
  [
    "the day after",
    ["2024-06-21", "2024-06-22"],
    ["choir on Fridays", "stand-up on workdays", "journey each June"],
  ],
  ["a Saturday", ["2024-06-22", "2024-06-23"], []],
  [
    "a week without the shift",
    ["2024-06-24", "2024-06-29"],
    ["choir on Fridays", "stand-up on workdays", "last Friday of a month", "birthday in June"],
  ],
  ["the time before all of them", ["1900-01-01", "1985-06-28"], []],
] as const)("finds for %s what begins, goes on or comes again in it", (_, [from, until], expected) => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const startType = addRow(vault, "block_date_types", { type: "startDate" });
  const endType = addRow(vault, "block_date_types", { type: "endDate" });
  const json = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]" };
  for (const [content, [start, rrule]] of Object.entries(APPOINTMENTS)) {
    const original = { rrule, timezone: "Europe/Berlin" };
    const metadata = JSON.stringify({
      original,
      processed_data: { recurrence: rrule ? "recurring" : "single" },
    });
    const block = addRow(vault, "block", { datastore, content, metadata, ...json });
    const begins = day(start) + 15 * 60 * 60 * 1000;
    const ends = begins + (content.startsWith("journey") ? 7 * DAY_MS : 60_000);
    addRow(vault, "block_dates", { block, type: startType, date_value: begins });
    addRow(vault, "block_dates", { block, type: endType, date_value: ends });
  }
  const filters = [{ field: "takesPlace", operator: "between", value: [day(from), day(until)] }] as const;
  const { rows, total } = executeBlocksUiQuery(vault, filters, [{ field: "_id", direction: "asc" }], {});
  expect(rows.map(({ content }) => content)).toEqual(expected);
  expect(total).toBe(expected.length);
});
