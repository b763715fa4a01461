import { UniqueFileNames } from "../packaging/unique-file-names.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { FormatRenderingResult } from "../pipeline/stage-metadata.ts";
import type { ExportedTree } from "./exported-tree.ts";
import type { ExportedNote } from "./formats/link-stored-files.ts";
import { renderEnex } from "./formats/render-enex.ts";
import { renderHtml } from "./formats/render-html.ts";
import { renderMarkdown } from "./formats/render-markdown.ts";
import { renderRoamJson } from "./formats/render-roam-json.ts";
import { generateFilename } from "./generate-filename.ts";
import { generateNotePath } from "./generate-note-path.ts";
import { RenderedTrees } from "./rendered-trees.ts";
import { RestoredFiles } from "./restored-files.ts";
import type { TextOutput } from "./text-file.ts";
import { writeDocumentPerRoot } from "./write-document-per-root.ts";

interface TreeFormat {
  readonly name: (root: ExportedTree["root"], position: number) => string;
  readonly render: (tree: ExportedTree, output: TextOutput, note: ExportedNote) => void;
}

const nameWith = (extension: string) => (root: ExportedTree["root"], position: number) =>
  generateFilename(root, position, extension);

const FORMATS: Readonly<Record<string, TreeFormat>> = {
  markdown: { name: generateNotePath, render: renderMarkdown },
  html: { name: nameWith(".html"), render: renderHtml },
  enex: { name: nameWith(".enex"), render: renderEnex },
  "roam-json": { name: nameWith(".json"), render: renderRoamJson },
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
  const restoredFiles = new RestoredFiles();
  await writeDocumentPerRoot(context, rootIds, trees, {
    what: "files",
    plan: (tree, position) => {
      const filename = names.take(format.name(tree.root, position));
      return { filename, write: (output) => format.render(tree, output, { path: filename, restoredFiles }) };
    },
  });
  return { ...trees.result, restoredFiles: restoredFiles.places };
}
