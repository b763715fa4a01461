import { expect, it } from "vitest";
import { parseNoteDate } from "./parse-note-date.ts";

it.each([
  ["01.03.2024", "2024-03-01T00:00:00.000Z"],
  ["Mi., 13. 3. 2024, 10:15", "2024-03-13T10:15:00.000Z"],
  ["03/01/2024", "2024-03-01T00:00:00.000Z"],
  [20240301, "2024-03-01T00:00:00.000Z"],
  ["20240301T10:15:00+01:00", "2024-03-01T09:15:00.000Z"],
  ["2024-03-01T10:15", "2024-03-01T10:15:00.000Z"],
  [12345678, undefined],
  ["1.2", undefined],
])("reads the date %s", (value, date) => {
  expect(parseNoteDate(value)?.toISOString()).toBe(date);
});
