/*
 * Puts together the stages of an import, with new instances for each call. The transformation,
 * diff, persistence and cleanup stages share the one `vault` client that is passed in, and the
 * plugin registry goes to the transformation alone. The other stages are built with no arguments.
 */
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { ParsingStage } from "../parsing/parsing-stage.ts";
import { CleanupStage } from "./cleanup-stage.ts";
import type { ContextPipelineStage } from "./context-pipeline-stage.ts";
import { DiffStage } from "./diff-stage.ts";
import { DuplicateResolutionStage } from "./duplicate-resolution-stage.ts";
import { ExtractionStage } from "./extraction-stage.ts";
import { HierarchyStage } from "./hierarchy-stage.ts";
import type { ImportPluginRegistry } from "./import-plugin-registry.ts";
import { PersistenceStage } from "./persistence-stage.ts";
import { TransformationStage } from "./transformation-stage.ts";

export function createImportStages(
  plugins: ImportPluginRegistry,
  vault: WorkerDbClient,
): ContextPipelineStage[] {
  return [
    new ExtractionStage(),
    new TransformationStage(plugins, vault),
    new DuplicateResolutionStage(),
    new DiffStage(vault),
    new HierarchyStage(),
    new ParsingStage(),
    new PersistenceStage(vault),
    new CleanupStage(vault),
  ];
}
