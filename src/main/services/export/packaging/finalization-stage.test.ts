import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { ProjectionLayout } from "../../../../../shared/exports/export-options.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { openExport } from "../testing/open-export.ts";
import { FinalizationStage } from "./finalization-stage.ts";

const LOSS = {
  transformation_id: null,
  loss_type: "relationship",
  loss_category: "unresolved_reference",
  created_at: 0,
};

function provideStages(context: ExportStageContext, artifactLayout: ProjectionLayout): void {
  context.provide("sourceSelection", {
    totalBlocks: 100,
    rootCount: 10,
    maxTreeDepth: 2,
    sourceFormat: "roam",
    datastoreId: "",
  });
  context.provide("transformation", { blocksTransformed: 100, rulesApplied: [], referencesDiscovered: 10 });
  context.provide("rulesAnalysis", { totalLossiness: 10, averageLossiness: 0.1, irreversibleCount: 5 });
  context.provide("referenceResolution", { resolved: 8, unresolvable: 2, deferred: 0 });
  const summary = { profile: "", selectionType: "", artifacts: [], templates: [], lossinessNotes: [] };
  const rendered = { filesCreated: 8, totalBytes: 0, treesProcessed: 8, renderedFiles: [] };
  context.provide("formatRendering", { ...rendered, markdownProjection: { ...summary, artifactLayout } });
  context.provide("validation", { passed: true, warnings: [], errors: [] });
}

it.each([
  { score: 81, warnings: 3, layout: "per-root" },
  { score: 87, warnings: 3, layout: "by-template" },
  { score: 77, warnings: 7, layout: "per-root" },
] as const)(
  "scores $score with $warnings warnings and the layout $layout",
  async ({ score, warnings, layout }) => {
    const { context } = await openExport();
    provideStages(context, layout);
    for (let count = 0; count < warnings; count++) context.pushWarning({ stage: "", code: "", message: "" });
    await new FinalizationStage().execute(context);
    expect(context.require("finalization").qualityScore).toBe(score);
    expect(existsSync(context.outputDir)).toBe(false);
  },
);

it("tells what was lost when the user wants to know", async () => {
  const { context } = await openExport({ options: { includeMetadata: true } });
  provideStages(context, "per-root");
  await new FinalizationStage().execute(context);
  expect(readdirSync(context.outputDir)).toEqual(["_export_manifest.json"]);
  await context.tempDb.recordLossesBatch([
    {
      ...LOSS,
      loss_id: "a",
      block_id: null,
      reference_id: null,
      loss_description: 'To "b", c',
      is_recoverable: true,
      recovery_method: null,
    },
    {
      ...LOSS,
      loss_id: "b",
      block_id: null,
      reference_id: "r",
      loss_description: "d",
      is_recoverable: false,
      recovery_method: "m",
    },
  ]);
  await new FinalizationStage().execute(context);
  const manifest = JSON.parse(readFileSync(join(context.outputDir, "_export_manifest.json"), "utf8"));
  expect(manifest).toMatchObject({ source: { format: "roam" }, quality: { qualityScore: 87 } });
  expect(readFileSync(join(context.outputDir, "_loss_report.csv"), "utf8").split("\n")).toEqual([
    "loss_id,block_id,reference_id,loss_type,loss_category,description,is_recoverable,recovery_method",
    'a,,,relationship,unresolved_reference,"To ""b"", c",true,',
    "b,,r,relationship,unresolved_reference,d,false,m",
    "",
  ]);
});
