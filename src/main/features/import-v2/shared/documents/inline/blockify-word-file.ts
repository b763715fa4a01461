import { basename } from "node:path";
import { blockifyParsedWordDocument } from "../../../plugins/word/blocks/blockify-word-document.ts";
import { parseWordDocument } from "../../../plugins/word/model/build-word-ast.ts";
import { extractWordMediaResources } from "../../../plugins/word/package/extract-word-media-resources.ts";
import { type BlockifierInput, type BlockifierResult, withParser } from "./inline-blockifier.ts";

/** The file's own block takes the place of the document's. */
export async function blockifyWordFile(input: BlockifierInput): Promise<BlockifierResult> {
  const { absolutePath, relativePath, parentSourceUid, ctime, mtime, caps } = input;
  const { wordPackage, ast } = await parseWordDocument(absolutePath);
  const media = await extractWordMediaResources(wordPackage, await caps.makeTempDir(parentSourceUid));
  const document = blockifyParsedWordDocument(ast, {
    documentId: parentSourceUid,
    displayName: basename(absolutePath),
    filePath: relativePath,
    createdAt: ctime,
    modifiedAt: mtime,
    media,
  });
  const root = document.blocks.find(({ container }) => container === null);
  const blocks = document.blocks
    .filter(({ container }) => container !== null)
    .map((block) => {
      const container = block.container === root?.source_uid ? parentSourceUid : block.container;
      return withParser({ ...block, container }, "word");
    });
  const { resources, paragraphCount, tableCount } = document;
  const documentStats = { hasExtractedText: blocks.length > 0 };
  const unreadParts = root?.metadata?.unreadParts;
  return { blocks, resources, documentStats, stats: { paragraphCount, tableCount }, unreadParts };
}
