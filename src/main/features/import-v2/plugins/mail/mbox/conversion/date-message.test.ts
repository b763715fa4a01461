import { expect, it } from "vitest";
import { dateMessage } from "./date-message.ts";

it.each([
  [
    "the day of its arrival",
    "2018-01-01T10:00:00Z",
    ["Tue, 2 Jan 2018 08:00:00 +0000"],
    "2018-01-01T10:00:00.000Z",
  ],
  ["what its header says", undefined, ["Tue, 2 Jan 2018 08:00:00 -0500 (EST)"], "2018-01-02T13:00:00.000Z"],
  ["universal time", undefined, ["", "May 8, 2005 1:17 PM"], "2005-05-08T13:17:00.000Z"],
  ["nothing", undefined, ["yesterday"], null],
])("takes the date of a message from %s", (_source, arrival, dates, expected) => {
  const time = arrival === undefined ? undefined : new Date(arrival);
  expect(dateMessage({ time, headers: new Map([["date", dates]]) })).toBe(expected);
});
