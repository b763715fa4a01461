/*
 * Checks which appointments the takesPlace filter finds in a period, by storing them in a
 * temporary vault and running the list query on it. The first table covers single dates, long ones
 * and plain rules against periods of several lengths. The second one looks at single days in
 * Berlin, with dates that were moved, cancelled or taken out of a series. Both go through
 * openCalendar, which stores the appointments once and returns a function that lists the names
 * found between two times.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * With a clock time but no offset, the text is read as local time. A date alone would be read as
 * midnight in Greenwich.
 */
const day = (text: string) => new Date(`${text}T00:00`).getTime();

/**
 * The shift comes every second week from 1 January 2024: the week of 17 June is 24 weeks later and
 * has it, the week of 24 June is 25 weeks later and has not. The choir until May has its last date
 * on Friday, 31 May, as its rule ends at 23:59:59 in Berlin. Ten Fridays from 5 January end on 8
 * March, long before June.
 */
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
  const appointments = Object.entries(APPOINTMENTS).map(([content, [date, rrule]]) => {
    const start = day(date) + 15 * 60 * 60 * 1000;
    // A journey lasts a week, all others a minute. The one from 28 May therefore reaches into June
    // until the 4th, and the yearly one from 14 June still goes on when 21 June begins, but is
    // over by the 22nd.
    const end = start + (content.startsWith("journey") ? 7 * DAY_MS : 60_000);
    return { content, start, end, original: { rrule, timezone: "Europe/Berlin" } };
  });
  expect(openCalendar(appointments)(day(from), day(until))).toEqual(expected);
});

describe("in Berlin", () => {
  afterEach(() => vi.unstubAllEnvs());

  const at = (time: string) => new Date(time).toISOString();
  // A change names the planned time in recurrenceid and the new one in start. Its end equals its
  // start, so it is found only by when it begins.
  const move = (from: string, to: string) => ({ recurrenceid: at(from), start: at(to), end: at(to) });

  it.each([
    ["2024-05-09", []],
    ["2024-05-10", ["born in 1955"]],
    ["2024-05-11", []],
    ["2024-06-03", ["piano"]],
    // Of the piano lessons, one was moved to Thursday, the next one cancelled, and the third one taken out.
    ["2024-06-11", []],
    ["2024-06-13", ["piano"]],
    ["2024-06-18", []],
    ["2024-06-25", []],
    ["2024-07-02", ["piano"]],
    ["2024-07-09", []],
    ["2024-07-12", ["piano"]],
    ["2024-09-05", ["course"]],
    ["2024-09-09", []],
    ["2024-09-16", ["course"]],
    ["2024-09-19", []],
    ["2024-10-08", ["second Tuesday of a month"]],
    ["2024-10-15", []],
  ])("tells for %s which series come on that day", (date, expected) => {
    // This has to come before any date is read: day, at and series all parse texts without an
    // offset, which follow the time zone of the process.
    vi.stubEnv("TZ", "Europe/Berlin");
    const series = (
      content: string,
      start: string,
      end: string,
      original: { rrule: object; exdate?: object; recurrences?: object },
    ) => ({
      content,
      start: new Date(start).getTime(),
      end: new Date(end).getTime(),
      original: { timezone: "Europe/Berlin", ...original },
    });
    // The first lesson moves to 3 June, a day before the series starts, and the last one to 12
    // July, after its rule has ended, so both can only be found by their changes. The course has
    // three dates: Monday 2, Thursday 5 and Monday 16 September. The 9th falls in the week
    // between, and the 19th would be the fourth. BYSETPOS picks the second of the Tuesdays of a
    // month, which is 8 October.
    const list = openCalendar([
      series("born in 1955", "1955-05-10", "1955-05-11", { rrule: { FREQ: "YEARLY" } }),
      series("piano", "2024-06-04T16:00", "2024-06-04T17:00", {
        rrule: { FREQ: "WEEKLY", BYDAY: "TU", UNTIL: "20240709T215959Z" },
        exdate: { "2024-06-25": at("2024-06-25T16:00") },
        recurrences: {
          "2024-06-04": move("2024-06-04T16:00", "2024-06-03T16:00"),
          "2024-06-11": move("2024-06-11T16:00", "2024-06-13T16:00"),
          "2024-06-18": { ...move("2024-06-18T16:00", "2024-06-18T16:00"), status: "CANCELLED" },
          "2024-07-09": move("2024-07-09T16:00", "2024-07-12T16:00"),
        },
      }),
      series("course", "2024-09-02T18:00", "2024-09-02T19:30", {
        rrule: { FREQ: "WEEKLY", INTERVAL: "2", BYDAY: "MO,TH", COUNT: "3" },
      }),
      series("second Tuesday of a month", "2024-08-13T18:00", "2024-08-13T19:30", {
        rrule: { FREQ: "MONTHLY", BYDAY: "TU", BYSETPOS: "2" },
      }),
    ]);
    expect(list(day(date), day(date) + DAY_MS)).toEqual(expected);
  });
});

/**
 * Times are in milliseconds since 1970 and are stored unchanged as date values.
 */
interface Appointment {
  readonly content: string;
  readonly start: number;
  readonly end: number;
  readonly original: { readonly rrule?: object | undefined; readonly timezone: string };
}

/** Lists what takes place between two times. */
function openCalendar(appointments: readonly Appointment[]) {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const startType = addRow(vault, "block_date_types", { type: "startDate" });
  const endType = addRow(vault, "block_date_types", { type: "endDate" });
  const json = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]" };
  for (const { content, start, end, original } of appointments) {
    // Series are looked up by the exact text "recurrence":"recurring" in the metadata.
    // JSON.stringify writes it without spaces, so it matches.
    const recurrence = original.rrule ? "recurring" : "single";
    const metadata = JSON.stringify({ original, processed_data: { recurrence } });
    const block = addRow(vault, "block", { datastore, content, metadata, ...json });
    addRow(vault, "block_dates", { block, type: startType, date_value: start });
    addRow(vault, "block_dates", { block, type: endType, date_value: end });
  }
  return (from: number, until: number) => {
    const filters = [{ field: "takesPlace", operator: "between", value: [from, until] }] as const;
    // Sorting by id gives the order in which the appointments were added, which is the order of
    // the expected names.
    const { rows, total } = executeBlocksUiQuery(vault, filters, [{ field: "_id", direction: "asc" }], {});
    expect(total).toBe(rows.length);
    return rows.map(({ content }) => content);
  };
}
