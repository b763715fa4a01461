/*
 * Runs the finalization stage on a fresh export and checks the quality score that it leaves in the
 * context. No earlier stage runs: `provideStages` puts their results there by hand, the same for
 * each case but for the layout. The warnings are pushed afterwards and before `execute`, which
 * reads them.
 */
import { expect, it } from "vitest";
import type { ProjectionLayout } from "../../../../../shared/exports/export-options.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { openExport } from "../testing/open-export.ts";
import { FinalizationStage } from "./finalization-stage.ts";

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
  // The layout is the one provided value that differs between the cases. With 3 warnings,
  // `per-root` gives 81 and `by-template` 87.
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
    // Four more warnings at the same layout, 7 instead of 3, bring the score from 81 down to 77.
    for (let count = 0; count < warnings; count++) context.pushWarning({ stage: "", code: "", message: "" });
    await new FinalizationStage().execute(context);
    expect(context.require("finalization").qualityScore).toBe(score);
  },
);
