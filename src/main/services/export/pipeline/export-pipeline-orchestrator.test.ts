/*
 * Drives the orchestrator with tiny stages in a freshly opened context. The cases cover the
 * running order, going on after a failure, the ways in which an export fails, and cancelling
 * between two stages. Each run registers its stages, sorts them and executes them, then reads from
 * the timing which ones ran and in what order.
 */
import { expect, it } from "vitest";
import { openExport } from "../testing/open-export.ts";
import { ExportError } from "./export-error.ts";
import { ExportPipelineOrchestrator } from "./export-pipeline-orchestrator.ts";
import type { ExportPipelineStage } from "./export-pipeline-stage.ts";
import type { ExportStageContext } from "./export-stage-context.ts";
import type { RulesAnalysisMetadata } from "./stage-metadata.ts";

const ANALYSIS: RulesAnalysisMetadata = { totalLossiness: 1, averageLossiness: 0.5, irreversibleCount: 0 };

function stage(
  name: string,
  execute: (context: ExportStageContext) => void,
  declarations: Partial<ExportPipelineStage> = {},
): ExportPipelineStage {
  // Declarations are spread after the defaults and override them. A stage without any depends on
  // nothing.
  const defaults = { requiresTables: [], requiresMetadata: [], parallelizable: false };
  return { name, ...defaults, ...declarations, execute: async (context) => execute(context) };
}

const analyse = stage("analyse", (context) => context.provide("rulesAnalysis", ANALYSIS), {
  providesMetadata: "rulesAnalysis",
});
/**
 * Does nothing itself. It matters only through its requirement, which `analyse` meets.
 */
const useAnalysis = stage("use", () => {}, { requiresMetadata: ["rulesAnalysis"] });

function failing(error: Error, declarations?: Partial<ExportPipelineStage>) {
  return stage(
    "failing",
    () => {
      throw error;
    },
    declarations,
  );
}

async function run(...stages: ExportPipelineStage[]) {
  return runIn((await openExport()).context, ...stages);
}

async function runIn(context: ExportStageContext, ...stages: ExportPipelineStage[]) {
  // With this setting a plain error is recorded and the run goes on, so what ends a run below is a
  // fatal error, an unmet dependency or a cancellation.
  const orchestrator = new ExportPipelineOrchestrator({ continueOnRecoverableErrors: true });
  orchestrator.registerStages(stages);
  orchestrator.sortStagesTopologically();
  const result = await orchestrator.execute(context);
  return { result, stages: result.timing.map((timing) => timing.stage) };
}

it("runs each stage after those that it needs, and goes on after one that nobody needs", async () => {
  // `use` is registered first but has to wait for `analyse`. The failed stage keeps its place in
  // the timing because its error is caught and the loop goes on.
  const { result, stages } = await run(useAnalysis, failing(new Error("no luck")), analyse);
  expect(stages).toEqual(["failing", "analyse", "use"]);
  expect(result).toMatchObject({ success: true, statistics: { averageLossiness: 0.5, qualityScore: 100 } });
  expect(result.errors).toMatchObject([{ stage: "failing", code: "STAGE_FAILED", recoverable: true }]);
});

// A fatal failure shows its message twice, once as recorded for the stage and once as the cause
// added by the orchestrator. An unmet dependency is found before the stage starts, so it appears
// only as the cause.
it.each([
  {
    name: "a stage that others need fails",
    stages: [failing(new Error("no luck"), { providesMetadata: "rulesAnalysis" }), useAnalysis],
    errors: ["no luck", "Stage 'use' has unmet dependencies: missing metadata: rulesAnalysis"],
  },
  {
    name: "a failure is fatal",
    stages: [failing(new ExportError("disk full", "DISK_FULL", { fatal: true })), analyse],
    errors: ["disk full", "disk full"],
  },
  {
    name: "a table is missing",
    stages: [stage("write", () => {}, { requiresTables: ["source_blocks", "pictures"] })],
    errors: ["Stage 'write' has unmet dependencies: missing tables: pictures"],
  },
  {
    name: "a stage reports that nothing can come of it",
    stages: [
      stage("read", (context) =>
        context.pushError({ stage: "read", code: "LOST", message: "all gone", recoverable: false }),
      ),
    ],
    errors: ["all gone", "Export failed with 1 fatal error(s): all gone"],
  },
])("an export fails when $name", async ({ stages, errors }) => {
  const { result } = await run(...stages);
  // The score is 0 and not the default of 100, since a failed export collects no statistics.
  expect(result).toMatchObject({ success: false, statistics: { qualityScore: 0 } });
  expect(result.errors.map(({ message }) => message)).toEqual(errors);
  expect(result.errors.at(-1)).toMatchObject({ stage: "orchestrator", code: "PIPELINE_FAILED" });
});

it("ends before the next stage when it is cancelled", async () => {
  const { context, cancellationToken } = await openExport();
  // Cancelling from within `read` doesn't interrupt it: the stage ends normally and is timed, and
  // the check before `analyse` then throws.
  const read = stage("read", () => cancellationToken.cancel("Cancelled by user"));
  const { result, stages } = await runIn(context, read, analyse);
  expect(stages).toEqual(["read"]);
  expect(result).toMatchObject({ success: false, errors: [{ message: "Cancelled by user" }] });
});
