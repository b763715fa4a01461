import { chunksOf } from "../../../libs/chunks-of.ts";
import { workInPieces } from "../pieces/work-in-pieces.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { RenderedTrees } from "./rendered-trees.ts";
import type { DocumentsPiece, WrittenDocument } from "./write-documents.ts";

export interface DocumentWriting extends Pick<DocumentsPiece, "projection"> {
  /** For progress, such as "files". */
  readonly what: string;
  /** Adds to a document what only this thread can. Gives by how much it has grown, in bytes. */
  complete?(rootId: number, path: string): Promise<number>;
  onWritten?(document: WrittenDocument): void;
}

const DOCUMENTS_PER_PIECE = 50;

/** One that fails doesn't stop the others. */
export async function writeDocumentPerRoot(
  context: ExportStageContext,
  rootIds: readonly number[],
  trees: RenderedTrees,
  { what, projection, complete, onWritten }: DocumentWriting,
): Promise<void> {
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

  for await (const documents of workInPieces(context, "writeDocuments", planPieces())) {
    for (const document of documents) {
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
}
