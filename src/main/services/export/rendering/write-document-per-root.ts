import { chunksOf } from "../../../libs/chunks-of.ts";
import { workInPieces } from "../pieces/work-in-pieces.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { RenderedTrees } from "./rendered-trees.ts";
import { RestoredFiles } from "./restored-files.ts";
import {
  type DocumentsPiece,
  type FailedDocument,
  type WrittenDocument,
  writeDocuments,
} from "./write-documents.ts";

export interface DocumentWriting extends Pick<DocumentsPiece, "projection"> {
  /** For progress, such as "files". */
  readonly what: string;
  /** Adds to a document what only this thread can. Gives by how much it has grown, in bytes. */
  complete?(rootId: number, path: string): Promise<number>;
  onWritten?(document: WrittenDocument): void;
}

const DOCUMENTS_PER_PIECE = 50;

/** One that fails doesn't stop the others. Gives the files that documents want beside them, by their places. */
export async function writeDocumentPerRoot(
  context: ExportStageContext,
  rootIds: readonly number[],
  trees: RenderedTrees,
  { what, projection, complete, onWritten }: DocumentWriting,
): Promise<ReadonlyMap<string, string>> {
  const { tempDb } = context;
  const { folder } = trees;
  const { footnoteDefinitions } = context.require("contentAssembly");
  const plan = (rootId: number, filename: string) => ({
    rootId,
    filename,
    footnotes: footnoteDefinitions.get(rootId),
  });

  function* planPieces(): Generator<DocumentsPiece> {
    for (const ids of chunksOf(rootIds, DOCUMENTS_PER_PIECE)) {
      const documents = tempDb.getDocuments(ids).map(({ root_id, path }) => plan(root_id, path));
      yield { folder, documents, projection };
    }
  }

  // Whoever writes first, the earlier document gets a place that two have for different files. The later one is written
  // again without it.
  const restoredFiles = new RestoredFiles();
  function settleFiles(document: WrittenDocument): WrittenDocument | FailedDocument {
    const { rootId, filename } = document;
    if (restoredFiles.addAll(document.restoredFiles)) return document;
    trees.removeFile(filename);
    const documents = [plan(rootId, filename)];
    const [written] = writeDocuments(context, { folder, documents, restoredFiles: restoredFiles.places });
    if ("restoredFiles" in written!) restoredFiles.addAll(written.restoredFiles);
    return written!;
  }

  for await (const documents of workInPieces(context, "writeDocuments", planPieces())) {
    for (const written of documents) {
      const document = "failure" in written ? written : settleFiles(written);
      const { rootId, filename } = document;
      if ("failure" in document) {
        await trees.queue(rootId, filename, 0);
        await trees.failTree(rootId, filename, document.failure);
        continue;
      }
      const size = document.size + ((await complete?.(rootId, trees.pathOf(filename))) ?? 0);
      await tempDb.addCompletedTree(rootId, filename, document.blockCount, size);
      trees.addFile(filename, size);
      onWritten?.(document);
      trees.addTree("Rendered", what);
    }
  }
  return restoredFiles.places;
}
