import { streamWordBlocks } from "../../../../features/import-v2/plugins/word/blocks/blockify-word-document.ts";
import { parseWordDocument } from "../../../../features/import-v2/plugins/word/model/build-word-ast.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { NoTextError } from "./no-text-error.ts";
import { joinTexts, readBlock } from "./read-block.ts";

const NO_TIME = new Date(0);
const NO_MEDIA = { byPartPath: new Map(), byRelationshipId: new Map(), resources: [] };

export async function readWord(bytes: Buffer, fileName: string): Promise<string> {
  const { ast } = await parseWordDocument(bytes).catch((error) => {
    // Workbooks and presentations can bear the wrong extension.
    const isOther = messageOf(error).startsWith("Invalid DOCX");
    throw isOther ? new NoTextError(`No document.xml found in ${fileName}`) : error;
  });
  const blocks = streamWordBlocks(ast, {
    documentId: "",
    displayName: fileName,
    filePath: fileName,
    createdAt: NO_TIME,
    modifiedAt: NO_TIME,
    media: NO_MEDIA,
  });
  const text = joinTexts(Array.from(blocks, ({ block }) => readBlock(block, "word")));
  if (!text) throw new NoTextError(`No text extracted from ${fileName}`);
  return text;
}
