import { expect, it } from "vitest";
import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { SourceAnalysis } from "./source-analysis.ts";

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
  expect(found.tally("senders")).toEqual([
    ["Ben", 9],
    ["Ann", 3],
  ]);
  expect(found.tally("files")).toEqual([
    ["image", 5],
    ["pdf", 2],
  ]);
});

it.each([[null], [{}], [{ telegram: {} }]])(
  "gets along with an import that counted nothing: %j",
  (evaluation) => {
    const found = read(evaluation);
    expect([found.count("a.b"), found.time("a"), found.text("a"), found.tally("a.b.c")]).toEqual([
      ...[undefined, undefined, undefined],
      [],
    ]);
  },
);
