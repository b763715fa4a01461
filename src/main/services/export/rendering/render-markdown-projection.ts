import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type {
  MarkdownProjectionSummary,
  ProjectionArtifactSummary,
} from "../pipeline/markdown-projection-summary.ts";
import type { FormatRenderingResult } from "../pipeline/stage-metadata.ts";
import {
  createMarkdownProjectionContext,
  type MarkdownProjectionContext,
} from "./projection/markdown-projection-context.ts";
import { renderGroupedProjection } from "./render-grouped-projection.ts";
import { RenderedTrees } from "./rendered-trees.ts";
import { writeDocumentPerRoot } from "./write-document-per-root.ts";

/** Markdown in the shape of what each tree is: a transcript, a text or an outline. */
export async function renderMarkdownProjection(
  context: ExportStageContext,
  rootIds: readonly number[],
  sourceFormat: string,
): Promise<FormatRenderingResult> {
  const exportedAt = new Date().toISOString();
  const projection = createMarkdownProjectionContext(context, { sourceFormat, exportedAt });
  const trees = new RenderedTrees(context, rootIds.length);
  const isPerRoot = projection.options.artifactLayout === "per-root";
  const render = isPerRoot ? renderPerRoot : renderGroupedProjection;
  const artifacts = await render(context, rootIds, trees, projection);
  return { ...trees.result, markdownProjection: summarize(projection, artifacts) };
}

async function renderPerRoot(
  context: ExportStageContext,
  rootIds: readonly number[],
  trees: RenderedTrees,
  { sourceFormat, exportedAt }: MarkdownProjectionContext,
): Promise<ProjectionArtifactSummary[]> {
  const artifacts: ProjectionArtifactSummary[] = [];
  await writeDocumentPerRoot(context, rootIds, trees, {
    what: "Markdown projections",
    projection: { sourceFormat, exportedAt },
    onWritten: ({ rootId, filename, blockCount, projection }) =>
      artifacts.push({ filename, rootBlockIds: [rootId], blockCount, ...projection! }),
  });
  return artifacts;
}

function summarize(
  { options, selectionType }: MarkdownProjectionContext,
  artifacts: readonly ProjectionArtifactSummary[],
): MarkdownProjectionSummary {
  const counts = new Map<string, number>();
  for (const { templateId } of artifacts) counts.set(templateId, (counts.get(templateId) ?? 0) + 1);
  return {
    profile: options.profile,
    artifactLayout: options.artifactLayout,
    selectionType,
    artifacts,
    templates: [...counts]
      .map(([id, artifactCount]) => ({ id, artifactCount }))
      .sort((a, b) => a.id.localeCompare(b.id)),
    lossinessNotes: artifacts.flatMap(({ notes }) => notes),
  };
}
