import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { FormatRenderingResult } from "../pipeline/stage-metadata.ts";
import { createFileAttacher } from "./attach-files.ts";
import { RenderedTrees } from "./rendered-trees.ts";
import { TREE_FORMATS } from "./tree-formats.ts";
import { writeDocumentPerRoot } from "./write-document-per-root.ts";

/** One file for each root, without templates. */
export async function renderPerTree(
  context: ExportStageContext,
  rootIds: readonly number[],
): Promise<FormatRenderingResult> {
  const format = TREE_FORMATS[context.targetFormat];
  if (!format) throw new Error(`No document can be written as ${context.targetFormat}`);
  const trees = new RenderedTrees(context, rootIds.length);
  await writeDocumentPerRoot(context, rootIds, trees, {
    what: "files",
    ...(format.attachesFiles && { complete: createFileAttacher(context) }),
  });
  return trees.result;
}
