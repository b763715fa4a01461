import { basename } from "node:path";
import { decodeText } from "../../../../../../../shared/decode-text.ts";
import { getExtension } from "../../../../../filesystem/paths/mime-types.ts";
import { readFrontmatter } from "../../../plugins/markdown/source/read-frontmatter.ts";
import { blockifyMarkdown } from "../../markdown/blockify-markdown.ts";
import type { MarkdownBlock } from "../../markdown/markdown-walk.ts";
import { type BlockifierInput, type BlockifierResult, withParser } from "./inline-blockifier.ts";

export async function blockifyMarkdownFile(input: BlockifierInput): Promise<BlockifierResult> {
  const { absolutePath, parentSourceUid, ctime, mtime, caps } = input;
  const text = decodeText(await caps.readBytes(absolutePath));
  const name = basename(absolutePath);
  const title = name.slice(0, name.length - getExtension(name).length);
  const { blocks, stats } = await blockifyMarkdown(text, title, absolutePath, {
    flavor: "gfm",
    includeFileRoot: false,
    includeDefinitions: true,
    defaultCtime: ctime,
    defaultMtime: mtime,
    stableIdContext: {
      noteId: parentSourceUid,
      noteTitle: title,
      notePath: absolutePath,
      noteCreated: ctime.toISOString(),
      noteModified: mtime.toISOString(),
    },
  });
  const { totalBlocks, maxHeadingDepth, blockTypeCount } = stats;
  return {
    blocks: blocks.map((block) => withParser(withProperties(block), "markdown")),
    resources: [],
    documentStats: { hasExtractedText: blocks.length > 0 },
    stats: { totalBlocks, maxHeadingDepth, ...blockTypeCount },
  };
}

/** The window shows them as facts. */
function withProperties(block: MarkdownBlock): MarkdownBlock {
  if (block.metadata.blockType !== "frontmatter") return block;
  const { frontmatter: parsed } = readFrontmatter(block.content);
  return parsed ? { ...block, metadata: { ...block.metadata, parsed } } : block;
}
