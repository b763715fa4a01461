/*
 * Checks how SourceAnalysis reads an importer's counts by path: numbers, times, tallies and
 * growth, and what it gives back when they are missing or make no sense.
 */
import { expect, it } from "vitest";
import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { SourceAnalysis } from "./source-analysis.ts";

/**
 * The cast is enough because the constructor reads just these two fields. The counts must lie
 * under "telegram", the name given here.
 */
const read = (pluginEvaluation: EvaluationReport["pluginEvaluation"]) =>
  new SourceAnalysis({ datasourceName: "telegram", pluginEvaluation } as EvaluationReport);

it("finds what the importer counted, the most frequent first", () => {
  const found = read({
    telegram: {
      totalChats: 2,
      temporal: { first: "2024-01-02T00:00:00.000Z", last: "soon" },
      senders: { Ann: 3, Ben: 9, Cleo: 0 },
      files: { pdf: { count: 2, bytes: 99 }, image: { count: 5, bytes: 1 } },
    },
  });
  expect([found.count("totalChats"), found.count("temporal.first")]).toEqual([2, undefined]);
  expect([found.time("temporal.first"), found.time("temporal.last")]).toEqual([
    Date.UTC(2024, 0, 2),
    undefined,
  ]);
  // Cleo's zero is dropped.
  expect(found.tally("senders")).toEqual([
    ["Ben", 9],
    ["Ann", 3],
  ]);
  // An entry may also be a record; then its `count` is taken and the bytes play no part in the
  // order.
  expect(found.tally("files")).toEqual([
    ["image", 5],
    ["pdf", 2],
  ]);
});

it("leaves out times that can't be true", () => {
  // Two months survive: 1970 lies before the earliest time accepted, 2098 more than a day ahead,
  // and "never" doesn't match the pattern.
  const messagesByMonth = { "2024-02": 7, "2024-01": 2, "1970-01": 3, "2098-02": 1, never: 4 };
  const temporal = { messagesByMonth, years: { 2023: 1 }, spam: "2098-02-01T00:00:00Z", day: "2024-01-02" };
  const found = read({ telegram: temporal });
  const february = { time: new Date(2024, 1).getTime(), count: 7 };
  const january = { time: new Date(2024, 0).getTime(), count: 2 };
  // The order is that of the tally, by count, so February with 7 precedes January with 2.
  expect(found.growth("messagesByMonth")).toEqual({ finest: "month", counts: [february, january] });
  expect(found.growth("years").finest).toBe("year");
  // A bare day is read as local midnight, not as UTC.
  expect([found.time("spam"), found.time("day")]).toEqual([undefined, new Date(2024, 0, 2).getTime()]);
});

// Text such as "7" isn't converted, and NaN and Infinity fail the range check.
it.each([
  [null],
  [{}],
  [{ telegram: {} }],
  [{ telegram: { a: { b: "7", c: [null] } } }],
  [{ telegram: { a: { b: Number.NaN, c: Number.POSITIVE_INFINITY } } }],
])("gets along with an import that counted nothing of use: %j", (evaluation) => {
  const found = read(evaluation);
  expect([found.count("a.b"), found.time("a"), found.text("a"), found.tally("a.c")]).toEqual([
    undefined,
    undefined,
    undefined,
    [],
  ]);
});
