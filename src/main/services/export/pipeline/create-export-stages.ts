/*
 * Creates the stages for one export and gives the packaging stage its builders for CSV and
 * Markdown. The list isn't sorted here: the orchestrator runs stages as they were registered
 * unless it is told to sort them first.
 */
import { CsvPackageBuilder } from "../packaging/csv-package-builder.ts";
import { FinalizationStage } from "../packaging/finalization-stage.ts";
import { MarkdownPackageBuilder } from "../packaging/markdown-package-builder.ts";
import { PackageBuilderRegistry } from "../packaging/package-builder-registry.ts";
import { PackagingStage } from "../packaging/packaging-stage.ts";
import { ContentAssemblyStage } from "../rendering/content-assembly-stage.ts";
import { FormatRenderingStage } from "../rendering/format-rendering-stage.ts";
import { TransformationPlanningStage } from "../rendering/planning/transformation-planning-stage.ts";
import { ReferenceResolutionStage } from "../rendering/references/reference-resolution-stage.ts";
import { RulesAnalysisStage } from "../rendering/rules-analysis-stage.ts";
import { ValidationStage } from "../rendering/validation-stage.ts";
import { SourceSelectionStage } from "../selection/source-selection-stage.ts";
import type { ExportPipelineStage } from "./export-pipeline-stage.ts";

/** The steps of every export. What each one declares decides about their order. */
export function createExportStages(appVersion: string): ExportPipelineStage[] {
  // Made anew on each call, so that no two lists of stages share a registry.
  const packageBuilders = new PackageBuilderRegistry();
  packageBuilders.register(new CsvPackageBuilder());
  packageBuilders.register(new MarkdownPackageBuilder());
  // A new stage has to be added here to run at all. It must also declare what it requires, because
  // one whose turn comes before its metadata is there ends the export.
  return [
    new SourceSelectionStage(),
    new TransformationPlanningStage(),
    new RulesAnalysisStage(),
    new ReferenceResolutionStage(),
    new ContentAssemblyStage(),
    new FormatRenderingStage(),
    new ValidationStage(),
    new FinalizationStage(),
    new PackagingStage(packageBuilders, appVersion),
  ];
}
