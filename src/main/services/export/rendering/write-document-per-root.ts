import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { type ExportedTree, readTree } from "./exported-tree.ts";
import type { RenderedTrees } from "./rendered-trees.ts";
import { TextFile, type TextOutput } from "./text-file.ts";

/** What a tree becomes. */
export interface TreeDocument {
  readonly filename: string;
  write(output: TextOutput): void;
}

export interface DocumentWriting {
  /** Gives the document a name that no other one has. */
  plan(tree: ExportedTree, position: number): TreeDocument;
  /** For progress, such as "files". */
  readonly what: string;
  onWritten?(rootId: number, filename: string, blockCount: number): void;
}

/** One that fails doesn't stop the others. */
export async function writeDocumentPerRoot(
  context: ExportStageContext,
  rootIds: readonly number[],
  trees: RenderedTrees,
  { plan, what, onWritten }: DocumentWriting,
): Promise<void> {
  for (const [position, rootId] of rootIds.entries()) {
    context.cancellationToken.throwIfCancelled();
    let filename = `block-${rootId}.md`;
    try {
      const tree = readTree(context, rootId, context.tempDb.iterateDocument(rootId), (read) => {
        const document = plan(read, position);
        filename = document.filename;
        return writeFile(trees, document);
      });
      if (!tree) continue;
      const { result: size, blockCount } = tree;
      await context.tempDb.addCompletedTree(rootId, filename, blockCount, size);
      trees.addFile(filename, size);
      onWritten?.(rootId, filename, blockCount);
      trees.addTree("Rendered", what);
    } catch (error) {
      context.cancellationToken.throwIfCancelled();
      await trees.queue(rootId, filename, 0);
      await trees.failTree(rootId, filename, error);
    }
  }
}

/** Gives the size in bytes. */
function writeFile(trees: RenderedTrees, document: TreeDocument): number {
  const path = trees.pathOf(document.filename);
  if (document.filename.includes("/")) mkdirSync(dirname(path), { recursive: true });
  const file = new TextFile(path);
  try {
    document.write(file);
    file.end();
    return file.size;
  } catch (error) {
    file.close();
    trees.removeFile(document.filename);
    throw error;
  }
}
