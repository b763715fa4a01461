/*
 * Narrows a projection's summary to the artifacts whose files were packaged, warns about the
 * others, and derives templates and notes from what remains.
 */
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { MarkdownProjectionSummary } from "../pipeline/markdown-projection-summary.ts";

/** What the package has of a Markdown projection: nothing when none of its documents arrived. */
export function summarizePackagedProjection(
  { profile, artifactLayout, selectionType, artifacts }: MarkdownProjectionSummary,
  packagedFiles: readonly string[],
  context: Pick<ExportStageContext, "pushWarning">,
): MarkdownProjectionSummary | undefined {
  const arrived = new Set(packagedFiles);
  const packaged = artifacts.filter(({ filename }) => arrived.has(filename));
  const omitted = artifacts.filter(({ filename }) => !arrived.has(filename));
  // Comes before the return for an empty result, so that losing all the artifacts is reported too.
  if (omitted.length > 0) {
    context.pushWarning({
      stage: "packaging",
      code: "PROJECTION_ARTIFACT_NOT_PACKAGED",
      message: `${omitted.length} Markdown projection artifact(s) were omitted from the package sidecar because packaging did not include their files.`,
      details: { filenames: omitted.map(({ filename }) => filename) },
    });
  }
  if (packaged.length === 0) return undefined;
  const counts = new Map<string, number>();
  // Counted from the packaged artifacts alone, since omitted ones must not show in the totals:
  // template ids "b", "a", "b" give "a" 1 and "b" 2.
  for (const { templateId } of packaged) counts.set(templateId, (counts.get(templateId) ?? 0) + 1);
  return {
    profile,
    artifactLayout,
    selectionType,
    artifacts: packaged,
    templates: [...counts]
      .map(([id, artifactCount]) => ({ id, artifactCount }))
      .sort((a, b) => a.id.localeCompare(b.id)),
    lossinessNotes: packaged.flatMap(({ notes }) => notes),
  };
}
