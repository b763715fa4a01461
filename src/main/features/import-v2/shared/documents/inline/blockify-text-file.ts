import { decodeText } from "../../../../../../../shared/decode-text.ts";
import { PLAIN_TEXT_DATASOURCE } from "../../../parsing/text-datasource.ts";
import { MarkdownSource } from "../../markdown/markdown-source.ts";
import { type BlockifyMarkdownOptions, createBlock, startWalk } from "../../markdown/markdown-walk.ts";
import { cutTypedText } from "../../markdown/typed-text.ts";
import { normalizeLineEndings } from "../../normalize-line-endings.ts";
import { type BlockifierInput, type BlockifierResult, withParser } from "./inline-blockifier.ts";

/** Each paragraph becomes a block, line by line as it was written: no sign in it is markup. */
export async function blockifyTextFile(input: BlockifierInput): Promise<BlockifierResult> {
  const { absolutePath, parentSourceUid: noteId, ctime, mtime, caps } = input;
  const text = readText(await caps.readBytes(absolutePath));
  const times = { noteCreated: ctime.toISOString(), noteModified: mtime.toISOString() };
  const options: BlockifyMarkdownOptions = {
    flavor: "gfm",
    defaultCtime: ctime,
    defaultMtime: mtime,
    stableIdContext: { noteId, noteTitle: "", notePath: absolutePath, ...times },
  };
  const walk = startWalk(new MarkdownSource(""), noteId);
  // The line ends of a large text at once would take many times its memory.
  const lines = text.includes("\n") ? text : text.replaceAll("\r", "\n");
  const blocks = cutTypedText(lines, { hasCode: false }).map(({ text: part, isApart: gapBefore }) => {
    const paragraph = { content: normalizeLineEndings(part), metadata: { gapBefore } };
    return withParser(createBlock("paragraph", paragraph, walk, options), PLAIN_TEXT_DATASOURCE);
  });
  return { blocks, resources: [], documentStats: { hasExtractedText: blocks.length > 0 } };
}

function readText(bytes: Uint8Array): string {
  const text = decodeText(bytes);
  if (text.includes("\0")) throw new Error("The file holds something else than text");
  return text;
}
