import { expect, it } from "vitest";
import { dateMessage, storedTimeOf } from "./date-message.ts";

const STORED = "2024-05-01T09:12:44.000Z";
const message = (dates: readonly string[], stored?: string) => ({
  time: stored === undefined ? undefined : new Date(stored),
  headers: new Map([["date", dates]]),
});

it.each<[what: string, dates: readonly string[], stored: string | undefined, expected: string | null]>([
  ["its header", ["Tue, 2 Jan 2018 08:00:00 -0500 (EST)"], STORED, "2018-01-02T13:00:00.000Z"],
  ["its header without a zone", ["", "May 8, 2005 1:17 PM"], STORED, "2005-05-08T13:17:00.000Z"],
  ["its header with an unknown zone", ["Sat, 1 Jan 2000 12:00:00 XYZ"], STORED, "2000-01-01T12:00:00.000Z"],
  ["its header in summer", ["Sat, 1 Jul 2000 12:00:00 MEST"], STORED, "2000-07-01T10:00:00.000Z"],
  ["its separator, as nobody can read the header", ["yesterday"], STORED, STORED],
  ["its separator, as the header is ahead", ["Tue, 2 Jan 2238 08:00:00 +0000"], STORED, STORED],
  ["its separator, as the header is from before all mails", ["1 Jan 1904 00:00 GMT"], STORED, STORED],
  ["a header that is ahead alone", ["2 Jan 2238 08:00 GMT"], undefined, "2238-01-02T08:00:00.000Z"],
  ["nothing", ["yesterday"], undefined, null],
])("dates a message by %s", (_, dates, stored, expected) => {
  expect(dateMessage(message(dates, stored))).toBe(expected);
});

it("knows when a message was stored, by which it is named", () => {
  const sent = "Tue, 2 Jan 2018 08:00:00 GMT";
  expect(storedTimeOf(message([sent], STORED))).toBe(Date.parse(STORED));
  expect(storedTimeOf(message([sent]))).toBe(Date.parse(sent));
  expect(storedTimeOf(message([]))).toBe(0);
});
