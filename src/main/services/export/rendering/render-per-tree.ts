import { UniqueFileNames } from "../packaging/unique-file-names.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { FormatRenderingResult } from "../pipeline/stage-metadata.ts";
import type { ExportedTree } from "./exported-tree.ts";
import { renderEnex } from "./formats/render-enex.ts";
import { renderHtml } from "./formats/render-html.ts";
import { renderMarkdown } from "./formats/render-markdown.ts";
import { renderRoamJson } from "./formats/render-roam-json.ts";
import { generateFilename } from "./generate-filename.ts";
import { RenderedTrees } from "./rendered-trees.ts";
import type { TextOutput } from "./text-file.ts";
import { writeDocumentPerRoot } from "./write-document-per-root.ts";

interface TreeFormat {
  readonly extension: string;
  readonly render: (tree: ExportedTree, output: TextOutput) => void;
}

const FORMATS: Readonly<Record<string, TreeFormat>> = {
  markdown: { extension: ".md", render: renderMarkdown },
  html: { extension: ".html", render: renderHtml },
  enex: { extension: ".enex", render: renderEnex },
  "roam-json": { extension: ".json", render: renderRoamJson },
};

/** One file for each root, without templates. */
export async function renderPerTree(
  context: ExportStageContext,
  rootIds: readonly number[],
): Promise<FormatRenderingResult> {
  const format = FORMATS[context.targetFormat];
  if (!format) throw new Error(`No document can be written as ${context.targetFormat}`);
  const trees = new RenderedTrees(context, rootIds.length);
  const names = new UniqueFileNames();
  await writeDocumentPerRoot(context, rootIds, trees, {
    what: "files",
    plan: (tree, position) => ({
      filename: names.take(generateFilename(tree.root, position, format.extension)),
      write: (output) => format.render(tree, output),
    }),
  });
  return trees.result;
}
