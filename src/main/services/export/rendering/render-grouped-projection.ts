import { closeSync, openSync, readSync } from "node:fs";
import { messageOf } from "../../../libs/message-of.ts";
import { UniqueFileNames } from "../packaging/unique-file-names.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { ProjectionArtifactSummary, ProjectionNote } from "../pipeline/markdown-projection-summary.ts";
import { toDocumentFailure } from "./document-failure.ts";
import { readTree } from "./exported-tree.ts";
import { createFileLinker } from "./links/file-links.ts";
import { createDefaultProjectionRegistry } from "./projection/create-default-projection-registry.ts";
import type { MarkdownProjectionContext } from "./projection/markdown-projection-context.ts";
import { planMarkdownProjection } from "./projection/plan-markdown-projection.ts";
import { projectionFileSlug } from "./projection/projection-file-slug.ts";
import { buildProjectionFrontmatter } from "./projection/projection-frontmatter.ts";
import { renderMarkdownProjectionTree } from "./projection/render-markdown-projection-tree.ts";
import type { RenderedTrees } from "./rendered-trees.ts";
import { TextFile } from "./text-file.ts";

const AGGREGATE = "aggregate";
const SEPARATOR = "\n---\n\n";
const COPIED_AT_ONCE_BYTES = 1 << 20;

/** A file with several trees. What stands at its top is only known when all are written. */
interface GroupedMarkdownWriter {
  readonly templateId: string;
  readonly filename: string;
  readonly bodyName: string;
  readonly body: TextFile;
  readonly rootBlockIds: number[];
  readonly notes: ProjectionNote[];
  blockCount: number;
}

/** Writes all trees into one file, or into one for each template. */
export async function renderGroupedProjection(
  context: ExportStageContext,
  rootIds: readonly number[],
  trees: RenderedTrees,
  projection: MarkdownProjectionContext,
): Promise<ProjectionArtifactSummary[]> {
  const registry = createDefaultProjectionRegistry();
  const writers = new Map<string, GroupedMarkdownWriter>();
  const { footnoteDefinitions: footnotes } = context.require("contentAssembly");
  const names = new UniqueFileNames();
  const findFiles = createFileLinker(context);
  const open = (templateId: string): GroupedMarkdownWriter => {
    const isAggregate = projection.options.artifactLayout === "single-file";
    const key = isAggregate ? AGGREGATE : templateId;
    const known = writers.get(key);
    if (known) return known;
    const filename = names.take(isAggregate ? "export.md" : `${projectionFileSlug(key) || "template"}.md`);
    const bodyName = `${filename}.body.tmp`;
    const body = new TextFile(trees.pathOf(bodyName));
    const writer = { templateId: key, filename, bodyName, body, rootBlockIds: [], notes: [], blockCount: 0 };
    writers.set(key, writer);
    return writer;
  };
  try {
    for (const rootId of rootIds) {
      context.cancellationToken.throwIfCancelled();
      let filename = `block-${rootId}.md`;
      try {
        const rows = context.tempDb.iterateDocument(rootId);
        const stored = { rootId, rows, footnotes: footnotes.get(rootId), files: findFiles(rootId) };
        const tree = readTree(context, stored, (read) => {
          const plan = planMarkdownProjection(read, projection, registry);
          const writer = open(plan.template.id);
          filename = writer.filename;
          const notes = appendTree(writer, (body) =>
            renderMarkdownProjectionTree(plan, body, { includeFrontmatter: false }),
          );
          return { writer, notes };
        });
        if (!tree) continue;
        const { writer, notes } = tree.result;
        await trees.queue(rootId, filename, tree.blockCount);
        writer.rootBlockIds.push(rootId);
        writer.blockCount += tree.blockCount;
        for (const note of notes) writer.notes.push(note);
        trees.addTree("Streamed", "Markdown projections");
      } catch (error) {
        context.cancellationToken.throwIfCancelled();
        await trees.queue(rootId, filename, 0);
        await trees.failTree(rootId, filename, toDocumentFailure(error));
      }
    }
    return await finishAll(context, trees, projection, writers);
  } finally {
    for (const { body, bodyName } of writers.values()) {
      body.close();
      trees.removeFile(bodyName);
    }
  }
}

/** A tree that fails leaves nothing of itself. */
function appendTree<Result>(
  { body, rootBlockIds }: GroupedMarkdownWriter,
  render: (body: TextFile) => Result,
): Result {
  const start = body.size;
  try {
    if (rootBlockIds.length > 0) body.write(SEPARATOR);
    const result = render(body);
    body.flush();
    return result;
  } catch (error) {
    body.cutBackTo(start);
    throw error;
  }
}

async function finishAll(
  { tempDb }: ExportStageContext,
  trees: RenderedTrees,
  projection: MarkdownProjectionContext,
  writers: ReadonlyMap<string, GroupedMarkdownWriter>,
): Promise<ProjectionArtifactSummary[]> {
  const artifacts: ProjectionArtifactSummary[] = [];
  const ordered = [...writers.values()].sort((a, b) => a.templateId.localeCompare(b.templateId));
  for (const writer of ordered) {
    const { filename, rootBlockIds, templateId, blockCount, notes } = writer;
    if (rootBlockIds.length === 0) continue;
    try {
      const size = finish(writer, trees, projection);
      for (const rootId of rootBlockIds) await tempDb.markTreeCompleted(rootId, size);
      trees.addFile(filename, size);
      artifacts.push({ filename, rootBlockIds, templateId, blockCount, notes });
    } catch (error) {
      trees.removeFile(filename);
      for (const rootId of rootBlockIds) await tempDb.markTreeFailed(rootId, messageOf(error));
      const message = `Failed to finalize grouped Markdown artifact ${filename}: ${messageOf(error)}`;
      trees.warn("GROUPED_ARTIFACT_RENDER_FAILED", message, { filename, rootBlockIds });
    }
  }
  return artifacts;
}

/** Gives the size in bytes. */
function finish(
  { filename, bodyName, templateId, rootBlockIds, blockCount }: GroupedMarkdownWriter,
  trees: RenderedTrees,
  context: MarkdownProjectionContext,
): number {
  const file = new TextFile(trees.pathOf(filename));
  try {
    const aggregate = { templateId, rootBlockIds, blockCount };
    file.write(buildProjectionFrontmatter({ context, templateId, aggregate }));
    file.flush();
    copyInto(file, trees.pathOf(bodyName));
    return file.size;
  } finally {
    file.close();
  }
}

function copyInto(file: TextFile, path: string): void {
  const source = openSync(path, "r");
  try {
    const buffer = Buffer.allocUnsafe(COPIED_AT_ONCE_BYTES);
    for (let length = readSync(source, buffer); length > 0; length = readSync(source, buffer)) {
      file.writeBytes(buffer.subarray(0, length));
    }
  } finally {
    closeSync(source);
  }
}
