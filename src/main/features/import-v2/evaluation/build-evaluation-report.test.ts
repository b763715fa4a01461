/*
 * Checks the evaluation report against a real temporary database and pipeline context. Each report
 * test opens an import, fills tables, warnings and stage metadata as the stages would, and only
 * then builds the report, which reads them at that moment. The numbers are small enough to work
 * out by hand. One test leaves the builder aside and feeds the resource diff schema directly.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import { EvaluationReportSchema } from "../../../../../shared/imports/evaluation-report.ts";
import { emptyImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { ResourceDiffSchema } from "../../../../../shared/imports/resource-diff-report.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { tempDbBlock } from "../framework/testing/open-temp-database.ts";
import { resourceImport } from "../packages/testing/resource-import.ts";
import { buildEvaluationReport } from "./build-evaluation-report.ts";
import type { DatastoreTelemetry } from "./datastore-telemetry.ts";

/**
 * The three lost attachments split into two logical losses and one with replaced bytes. The index
 * flag is false here, so a true in the report can only come from the telemetry.
 */
const RESOURCE_DIFF = {
  addedCount: 1,
  unchangedCount: 0,
  resurrectCount: 0,
  repairedCount: 0,
  lostCount: 3,
  lostLogicalCount: 2,
  lostRebytesReplacedCount: 1,
  bytesWrittenFresh: 5,
  bytesCopiedForward: 0,
  previousEventSequence: null,
  indexSize: 1,
  indexBytes: 90,
  indexRebuiltOnOpen: false,
  resurrectSources: [],
};

/**
 * Hands out the context and database for a test to fill, and a function that can build the report
 * more than once.
 */
async function openImport() {
  const { context, tempDb } = await resourceImport(join(tempFolder(), "mail"), 1);
  const report = async (datastoreTelemetry?: DatastoreTelemetry) => {
    const built = await buildEvaluationReport({
      tempDb,
      pipelineContext: context,
      logger: context.logger,
      datastoreTelemetry,
      importId: "import-1",
      datastoreGuid: "mail",
      datasourceName: "mbox",
      importType: "import",
      statistics: emptyImportStatistics(),
    });
    // Every report built here must also survive being written as JSON and read back through the
    // schema, so a Date or a Map in it would fail the test.
    expect(EvaluationReportSchema.parse(JSON.parse(JSON.stringify(built)))).toEqual(built);
    return built;
  };
  return { context, tempDb, report };
}

it("measures what an import made of its source", async () => {
  const { context, tempDb, report } = await openImport();
  // Sorted, the lengths are 0, 1, 2, 3 and 10: total 16, mean 3.2, median 2. One text of five is
  // empty, which gives the rate 0.8.
  const texts = ["a", "bb", "ccc", "", "d".repeat(10)];
  for (const [index, content] of texts.entries()) {
    const metadata = index < 2 ? { entity: { type: "note" } } : {};
    // Creation runs from 0 to 4 ms and modification from 1 to 5 ms, so the range goes from the
    // first ctime to the last mtime.
    const dates = { ctime: new Date(index), mtime: new Date(index + 1) };
    await tempDb.insertNewStateBlock(
      tempDbBlock(`${index}`, { ...dates, content, metadata, is_boundary: index === 0 }),
    );
    // One block at level 1 and four at level 2 give a mean depth of 9 / 5 = 1.8.
    tempDb.run(
      "INSERT INTO hierarchy (source_uid, level, new_state_id, sequence) VALUES (?, ?, 0, 0)",
      `${index}`,
      index === 0 ? 1 : 2,
    );
  }
  // The diff took 12 - 5 = 7 ms. The cleanup has not ended, so it appears neither among the stages
  // nor in the total.
  tempDb.run(
    "INSERT INTO stage_stats (stage, started_at, completed_at) VALUES ('diff', 5, 12), ('cleanup', 12, NULL)",
  );
  // Two of these speak of a resource, in either case of letters, so 8 of the 10 declared ones
  // count as resolved.
  for (const message of ["Resource lost", "a resource too", "odd date"]) {
    context.pushWarning({ stage: "cleanup", code: "X", message });
  }
  // The first names a resource but comes from the transformation, so it is not counted as a loss.
  // The other two are equal and become one warning with count 2, without the prefix in brackets.
  for (const message of ["[mbox] No resource is named", "[mbox] A mail is cut", "[mbox] A mail is cut"]) {
    context.pushWarning({ stage: "transformation", code: "Y", message });
  }
  // Raises the warning count to 3 + 3 + 1 = 7 but is kept out of the importer's warnings, as it is
  // about memory.
  const code = "import.memory.rss_delta.warning";
  context.pushWarning({ stage: "transformation", code, message: "Stage exceeded rssBytes warning budget" });
  context.provide("extraction", { files: { rootPath: "/a", files: [{}, {}] }, totalBytes: 16 });
  context.provide("duplicateResolution", { duplicatesFound: 2, duplicatesResolved: 1 });
  context.provide("parsing", { annotatedCount: 3, totalProcessed: 4 });
  // The list "perMailSizes" is dropped even though it is nested, while the list "kinds" stays
  // because of its name.
  context.provide("transformation", {
    pluginMetadata: {
      sourceAnalysis: { mails: 5, bodies: { perMailSizes: [7, 8], kinds: ["text"] } },
      sourceSchema: { version: 2 },
    },
    resources: {
      count: 10,
      stream: async function* () {
        // The second resource has no type and is counted under "other".
        yield { resourceType: "image" };
        yield {};
      },
    },
  });
  context.provide("cleanup", { resourceDiff: RESOURCE_DIFF });
  const replayed = { importId: "import-0", phaseAtCrash: "starting", outcome: "rolled-back" } as const;

  const built = await report({
    consumeReconciliationOutcome: () => replayed,
    getIndexRebuildState: () => ({ rebuiltOnOpen: true, reason: "parse" }),
  });
  expect(built).toMatchObject({
    contentProfile: {
      totalBlocks: 5,
      tempDbStageRoots: 1,
      blocksByStructureType: { sequence: 5 },
      blocksByEntityType: { note: 2 },
      hierarchyDepth: { max: 2, mean: 1.8 },
      contentLength: { min: 0, max: 10, mean: 3.2, median: 2, total: 16 },
      dateRange: { earliest: "1970-01-01T00:00:00.000Z", latest: "1970-01-01T00:00:00.005Z" },
    },
    fidelity: {
      nonEmptyBlockRate: 0.8,
      emptyBlocks: 1,
      resourceResolution: { declared: 10, resolved: 8 },
      warningCount: 7,
      errorCount: 0,
      duplicateResolution: { found: 2, resolved: 1 },
      annotationCoverage: { annotated: 3, total: 4 },
    },
    sourceCoverage: { filesProcessed: 2, totalBytes: 16, resourceTypeBreakdown: { image: 1, other: 1 } },
    timing: { totalDurationMs: 7, stages: { diff: 7 } },
    resourceDiff: { ...RESOURCE_DIFF, indexRebuiltOnOpen: true, reconciliationReplayed: replayed },
    pluginEvaluation: { mbox: { mails: 5, bodies: { kinds: ["text"] }, sourceSchema: { version: 2 } } },
    importerWarnings: [
      { code: "Y", message: "No resource is named", count: 1 },
      { code: "Y", message: "A mail is cut", count: 2 },
    ],
    collectionWarnings: [],
  });
});

// Absent metadata gives null sections without any collection warning. Only a measurement that
// throws leaves one.
it("does without what an import has not, and without what can't be measured", async () => {
  const { tempDb, report } = await openImport();
  expect(await report()).toMatchObject({
    contentProfile: { totalBlocks: 0, contentLength: { mean: 0, median: 0 }, dateRange: null },
    fidelity: { nonEmptyBlockRate: 1 },
    timing: { stages: { extraction: 0 } },
    sourceCoverage: null,
    memoryTelemetry: null,
    resourceDiff: null,
    pluginEvaluation: null,
    collectionWarnings: [],
  });
  // Fidelity reads another table, so the loss of this one costs the content profile alone.
  tempDb.run("DROP TABLE hierarchy");
  expect(await report()).toMatchObject({
    contentProfile: null,
    fidelity: { emptyBlocks: 0 },
    collectionWarnings: [{ section: "contentProfile", message: "no such table: hierarchy" }],
  });
});

// The parts must add up to the lostCount of 3. A missing logical count is filled in as 3 - 0 or 3
// - 1, whereas 2 + 2 is refused, and so are 4 replaced ones, more than were lost. No expected
// value means that parsing must fail.
it.each([
  [{}, { lostLogicalCount: 3, lostRebytesReplacedCount: 0 }],
  [{ lostRebytesReplacedCount: 1 }, { lostLogicalCount: 2, lostRebytesReplacedCount: 1 }],
  [{ lostLogicalCount: 2, lostRebytesReplacedCount: 2 }, undefined],
  [{ lostRebytesReplacedCount: 4 }, undefined],
])("reads reports that tell of lost attachments only %o", (told, expected) => {
  // Both parts are taken out, so that each case brings only what it tells itself.
  const { lostLogicalCount: _, lostRebytesReplacedCount: __, ...diff } = RESOURCE_DIFF;
  const { data, error } = ResourceDiffSchema.safeParse({ ...diff, reconciliationReplayed: null, ...told });
  if (expected) expect(data).toMatchObject(expected);
  else expect(error?.issues).toMatchObject([{ path: ["lostLogicalCount"] }]);
});

it("names some of very many entries that failed, and what else went wrong", async () => {
  const { context, report } = await openImport();
  const warn = (code: string, message: string) =>
    context.pushWarning({ stage: "transformation", code, message: `[ics-calendar] ${message}` });
  // Every message differs, so none are merged: 100 are told by name and 1,100 are left for the
  // summary.
  for (let index = 0; index < 1_200; index += 1) {
    warn("ENTRY_FAILED", `The event “${index}” could not be imported.`);
  }
  warn("ICS_FILE_INCOMPLETE", "The calendar breaks off.");
  const told = (await report()).importerWarnings!.map(({ message }) => message);
  // Index 99 holds the last message told by name. The summary follows it, and the other code comes
  // after with a limit of its own.
  expect(told.slice(99)).toEqual([
    "The event “99” could not be imported.",
    "1,100 more entries could not be imported.",
    "The calendar breaks off.",
  ]);
});
