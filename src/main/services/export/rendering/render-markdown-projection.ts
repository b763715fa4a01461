import { UniqueFileNames } from "../packaging/unique-file-names.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type {
  MarkdownProjectionSummary,
  ProjectionArtifactSummary,
} from "../pipeline/markdown-projection-summary.ts";
import type { FormatRenderingResult } from "../pipeline/stage-metadata.ts";
import { createDefaultProjectionRegistry } from "./projection/create-default-projection-registry.ts";
import {
  createMarkdownProjectionContext,
  type MarkdownProjectionContext,
} from "./projection/markdown-projection-context.ts";
import type { MarkdownProjectionRegistry } from "./projection/markdown-projection-registry.ts";
import { planMarkdownProjection } from "./projection/plan-markdown-projection.ts";
import { projectionFileSlug } from "./projection/projection-file-slug.ts";
import { renderMarkdownProjectionTree } from "./projection/render-markdown-projection-tree.ts";
import { renderGroupedProjection } from "./render-grouped-projection.ts";
import { RenderedTrees } from "./rendered-trees.ts";
import { writeDocumentPerRoot } from "./write-document-per-root.ts";

/** Markdown in the shape of what each tree is: a transcript, a text or an outline. */
export async function renderMarkdownProjection(
  context: ExportStageContext,
  rootIds: readonly number[],
  sourceFormat: string,
): Promise<FormatRenderingResult> {
  const projection = createMarkdownProjectionContext(context, sourceFormat);
  const registry = createDefaultProjectionRegistry();
  const trees = new RenderedTrees(context, rootIds.length);
  const isPerRoot = projection.options.artifactLayout === "per-root";
  const render = isPerRoot ? renderPerRoot : renderGroupedProjection;
  const artifacts = await render(context, rootIds, trees, projection, registry);
  return { ...trees.result, markdownProjection: summarize(projection, artifacts) };
}

async function renderPerRoot(
  context: ExportStageContext,
  rootIds: readonly number[],
  trees: RenderedTrees,
  projection: MarkdownProjectionContext,
  registry: MarkdownProjectionRegistry,
): Promise<ProjectionArtifactSummary[]> {
  const names = new UniqueFileNames();
  const artifacts: ProjectionArtifactSummary[] = [];
  let rendered: Pick<ProjectionArtifactSummary, "templateId" | "notes">;
  await writeDocumentPerRoot(context, rootIds, trees, {
    what: "Markdown projections",
    plan(tree, position) {
      const plan = planMarkdownProjection(tree, projection, registry);
      return {
        filename: names.take(`${projectionFileSlug(plan.title) || `block-${position}`}.md`),
        write(output) {
          const notes = renderMarkdownProjectionTree(plan, output, { includeFrontmatter: true });
          rendered = { templateId: plan.template.id, notes };
        },
      };
    },
    onWritten: (rootId, filename, blockCount) =>
      artifacts.push({ filename, rootBlockIds: [rootId], blockCount, ...rendered }),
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
