/*
 * Reports the files, bytes and resource types an import took in, based on the metadata of the
 * extraction and transformation stages. Without extraction metadata there is no section at all.
 */
import type { SourceCoverage } from "../../../../../shared/imports/evaluation-report.ts";
import type { ExtractionMetadata } from "../pipeline/extraction-stage.ts";
import type { TransformationMetadata } from "../pipeline/transformation-stage.ts";
import type { EvaluationReportInput } from "./evaluation-report-input.ts";

/** Tells how much of a source an import read. */
export async function collectSourceCoverage(input: EvaluationReportInput): Promise<SourceCoverage | null> {
  const extraction = input.pipelineContext.getStageMetadata<ExtractionMetadata>("extraction");
  if (!extraction) return null;
  return {
    filesProcessed: countFiles(extraction.files),
    totalBytes: extraction.totalBytes ?? 0,
    resourceTypeBreakdown: Object.fromEntries(await countResourceTypes(input)),
  };
}

function countFiles(files: ExtractionMetadata["files"]): number {
  if (!files) return 0;
  // A folder, known by its rootPath, and a plain list of files count their entries. Any other kind
  // of source counts as one file.
  return "rootPath" in files || files.type === "files" ? files.files.length : 1;
}

async function countResourceTypes({
  tempDb,
  pipelineContext,
}: EvaluationReportInput): Promise<ReadonlyMap<string, number>> {
  const resources = pipelineContext.getStageMetadata<TransformationMetadata>("transformation")?.resources;
  if (!resources?.count) return new Map();
  // Counts from the database come first. Only if it has none is the stream read to its end, one
  // resource at a time.
  const stored = await tempDb.countResourcesByResourceType();
  if (stored.size > 0) return stored;
  const counts = new Map<string, number>();
  for await (const { resourceType } of resources.stream()) {
    // An empty type counts as "other" too, not just a missing one.
    const type = resourceType || "other";
    counts.set(type, (counts.get(type) ?? 0) + 1);
  }
  return counts;
}
