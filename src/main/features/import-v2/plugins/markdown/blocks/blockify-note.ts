import type { PlainRecord } from "../../../../../../../shared/values.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { sourceTimeOrEpoch } from "../../../framework/source-time-or-epoch.ts";
import { blockifyMarkdown } from "../../../shared/markdown/blockify-markdown.ts";
import type { MarkdownBlock } from "../../../shared/markdown/markdown-walk.ts";
import { withDefinitions } from "../../../shared/markdown/used-definitions.ts";
import { writtenTextOf } from "../../../shared/markdown/written-text-of.ts";
import { mapBlockTypeToShape } from "../../../shared/vocabulary/map-block-type-to-shape.ts";
import { computeChildPropertyFlags } from "../../../shared/vocabulary/markdown-property-flags.ts";
import type { PropertyFlags } from "../../../shared/vocabulary/property-flags.ts";
import type { MarkdownFileEntry } from "../source/markdown-file-entry.ts";
import { parseNoteDate } from "../source/parse-note-date.ts";
import { readFrontmatter } from "../source/read-frontmatter.ts";
import { readTextPieces, readWholeText, WHOLE_TEXT_BYTES } from "../source/read-text-pieces.ts";
import { scanPictures } from "../source/scan-pictures.ts";
import { withoutCode } from "../source/without-code.ts";
import { analyzeMarkdownContent, type ContentStatistics } from "./analyze-markdown-content.ts";
import { extractDocumentEntity, type NoteText } from "./document-entity.ts";
import { PieceJoiner } from "./piece-joiner.ts";

type Files = PluginContext["fsApi"];

/** What is known of a note before its text is cut into blocks. */
export interface ReadNote extends NoteText {
  /** None of a huge one, which is read piece by piece. */
  readonly text?: string;
  readonly length: number;
}

export async function readNote(entry: MarkdownFileEntry, title: string, files: Files): Promise<ReadNote> {
  const { absolutePath, sizeBytes } = entry;
  if (sizeBytes <= WHOLE_TEXT_BYTES) {
    const text = readWholeText(absolutePath, files);
    return { ...describeText(text, title), text, length: text.length };
  }
  let note: NoteText | undefined;
  let length = 0;
  for await (const piece of readTextPieces(absolutePath, files)) {
    length += piece.length;
    note = note ? addPiece(note, piece) : describeText(piece, title);
  }
  return { ...note!, length };
}

/** Gives the blocks of a note, all at once unless it is huge. */
export async function* blockifyNote(
  entry: MarkdownFileEntry,
  note: ReadNote,
  files: Files,
): AsyncGenerator<PluginBlockOutput[]> {
  if (note.text !== undefined) {
    const { blocks, stats } = await blockifyText(note.text, entry, note, true);
    const [root, ...others] = blocks;
    yield [
      describeRoot(root!, entry, note, { blockStats: stats }),
      ...others.map((block) => describePart(block, note)),
    ];
    return;
  }
  const joiner = new PieceJoiner(entry.relativePath);
  let isFirst = true;
  for await (const piece of readTextPieces(entry.absolutePath, files)) {
    const { blocks } = await blockifyText(piece, entry, note, isFirst);
    const root = isFirst ? [describeRoot(blocks.shift()!, entry, note, {})] : [];
    isFirst = false;
    const parts = joiner.join(blocks).map((block) => describePart(block, note));
    if (root.length + parts.length > 0) yield [...root, ...parts];
  }
}

function describeText(text: string, title: string): NoteText {
  const { frontmatter, markdown: body } = readFrontmatter(text);
  const statistics = analyzeMarkdownContent(body);
  return { title, body, bodyLength: body.length, frontmatter, statistics };
}

const addPiece = (note: NoteText, piece: string): NoteText => ({
  ...note,
  bodyLength: note.bodyLength + piece.length,
  statistics: addStatistics(note.statistics, piece),
});

function addStatistics(statistics: ContentStatistics, piece: string): ContentStatistics {
  const added = analyzeMarkdownContent(piece);
  const names = Object.keys(statistics) as (keyof ContentStatistics)[];
  return Object.fromEntries(
    names.map((name) => [name, statistics[name] + added[name]]),
  ) as unknown as ContentStatistics;
}

function blockifyText(
  text: string,
  { relativePath }: MarkdownFileEntry,
  { title, frontmatter }: ReadNote,
  includeFileRoot: boolean,
) {
  const time = sourceTimeOrEpoch(parseNoteDate(frontmatter?.date) ?? parseNoteDate(frontmatter?.created));
  return blockifyMarkdown(text, title, relativePath, {
    flavor: "gfm",
    includeFileRoot,
    includeDefinitions: true,
    keepsLayout: true,
    stableIdContext: {
      noteId: relativePath,
      noteTitle: title,
      notePath: relativePath,
      noteCreated: time.toISOString(),
      noteModified: time.toISOString(),
    },
    defaultCtime: time,
    defaultMtime: time,
  });
}

function describeRoot(
  block: MarkdownBlock,
  { relativePath }: MarkdownFileEntry,
  note: ReadNote,
  facts: PlainRecord,
): PluginBlockOutput {
  return {
    ...block,
    metadata: {
      ...block.metadata,
      ...extractDocumentEntity(note),
      original: { relativePath, frontmatter: note.frontmatter },
      processed_data: {
        datasource: "markdown",
        fileName: note.title,
        relativePath,
        fileSize: note.length,
        ...note.statistics,
        flavor: "gfm",
        // An asterisk in a title is one.
        contentType: "raw",
        ...facts,
      },
    },
  };
}

function readPropertyFlags(block: MarkdownBlock): PropertyFlags {
  const { blockType, definitions } = block.metadata;
  const text = withDefinitions(writtenTextOf(block), block.metadata);
  const flags = computeChildPropertyFlags(text, blockType);
  if (blockType === "code") return flags;
  const [picture] = scanPictures(withoutCode(text));
  return {
    ...flags,
    hasImage: flags.hasImage || picture !== undefined,
    hasLink: flags.hasLink || definitions !== undefined,
  };
}

function describePart(block: MarkdownBlock, { frontmatter }: ReadNote): PluginBlockOutput {
  const { metadata } = block;
  return {
    ...block,
    metadata: {
      ...metadata,
      shape: mapBlockTypeToShape(metadata.blockType),
      propertyFlags: readPropertyFlags(block),
      ...(metadata.blockType === "frontmatter" && frontmatter && { parsed: frontmatter }),
    },
  };
}
