import { posix } from "node:path";
import { writtenMarkdownOf } from "../../../../../../shared/reading/text/written-markdown.ts";
import { parseRecord } from "../../../../../../shared/values.ts";
import type { TempDatabase } from "../../../../features/import-v2/framework/temp-database.ts";
import { WORKSPACE_SOURCE_UID_PREFIX } from "../../../../features/import-v2/shared/workspace-region.ts";
import { beginningOf } from "../../../../libs/beginning-of.ts";

export interface WorkspaceHistoryBlock {
  /** The block's path below the workspace's folder, as is that of its container. */
  readonly sourceUid: string;
  readonly content: string;
  readonly container: string | null;
  readonly structureType: string;
  readonly sequence: number;
  /** Whether the content was cut. */
  readonly truncated: boolean;
}

export interface WorkspaceHistoryPage {
  readonly blocks: readonly WorkspaceHistoryBlock[];
  /** Whether there are more blocks. */
  readonly truncated: boolean;
}

interface PlaceRow {
  readonly source_uid: string;
  readonly container: string;
  readonly isQuote: number;
  readonly isListItem: number;
  /** Of a file. */
  readonly hash: string | null;
  readonly hasWrittenText: number;
}

interface ContentRow {
  readonly content: string | null;
  readonly metadata: string | null;
  readonly writtenText: string | null;
  readonly structure_type: string | null;
  readonly sequence: number | null;
}

interface PlacedBlock {
  readonly uid: string;
  readonly path: string;
  readonly container: string | null;
  readonly hash: string | null;
  /** What stands before each line, or nothing for the whole text of a file, which its own block keeps. */
  readonly indent?: string;
}

export interface WantedHistory {
  /** Of the only file or folder that is wanted. */
  readonly path?: string | undefined;
  readonly limit: number;
  readonly maxBytesPerBlock: number;
}

const INDENT_IN_LIST_ITEM = "    ";

// The rebuilt state may hold the whole datastore of the project, with its documents.
const LIST_REGION = `
  SELECT source_uid, container, instr(metadata, '"blockType":"blockquote"') AS isQuote,
    instr(metadata, '"blockType":"listItem"') AS isListItem, metadata ->> '$.entity.properties.hash' AS hash,
    metadata -> '$.original.writtenText' IS NOT NULL AS hasWrittenText
  FROM new_state
  WHERE container IS NOT NULL AND substr(source_uid, 1, ${WORKSPACE_SOURCE_UID_PREFIX.length}) = ?
  ORDER BY sequence, source_uid`;
const SELECT_SHOWN = `
  SELECT content, metadata, metadata ->> '$.original.writtenText' AS writtenText, structure_type, sequence
  FROM json_each(?) AS shown CROSS JOIN new_state ON source_uid = shown.value ORDER BY shown.key`;

/**
 * What lay in a workspace's folder, from the rebuilt state of its datastore. Each text comes below its file, to the letter;
 * only earlier versions have kept no more than its paragraphs.
 */
export function readWorkspaceHistoryBlocks(
  tempDb: Pick<TempDatabase, "all">,
  { path, limit, maxBytesPerBlock }: WantedHistory,
): WorkspaceHistoryPage {
  const wanted = listWanted(tempDb, path);
  const shown = wanted.slice(0, limit);
  const contents = tempDb.all<ContentRow>(SELECT_SHOWN, JSON.stringify(shown.map(({ uid }) => uid)));
  return {
    blocks: shown.map((block, index) => {
      const row = contents[index]!;
      const isWhole = block.indent === undefined;
      const content = isWhole ? row.writtenText! : writeContent(row, block.indent);
      return {
        sourceUid: block.path,
        content: beginningOf(content, maxBytesPerBlock),
        container: block.container,
        structureType: (!isWhole && row.structure_type) || "sequence",
        sequence: isWhole ? 0 : Number(row.sequence) || 0,
        truncated: content.length > maxBytesPerBlock,
      };
    }),
    truncated: wanted.length > limit,
  };
}

/** Is another text as soon as a file says something else, or lies elsewhere. */
export function identifyFiles(tempDb: Pick<TempDatabase, "all">, path: string | undefined): string {
  const files = listWanted(tempDb, path).filter(({ hash }) => hash !== null);
  return JSON.stringify(files.map((file) => [file.path, file.hash]).sort());
}

function listWanted(tempDb: Pick<TempDatabase, "all">, path: string | undefined): readonly PlacedBlock[] {
  const rows = tempDb.all<PlaceRow>(LIST_REGION, WORKSPACE_SOURCE_UID_PREFIX);
  const blocks = [...placeBlocks(rows)];
  return path === undefined ? blocks : blocks.filter((block) => `${block.path}/`.startsWith(`${path}/`));
}

/** From top to bottom. */
function* placeBlocks(rows: readonly PlaceRow[]): Iterable<PlacedBlock> {
  const uids = new Set(rows.map(({ source_uid }) => source_uid));
  const rowsByContainer = Map.groupBy(rows, ({ container }) => (uids.has(container) ? container : null));
  function* placeBelow(uid: string | null, container: string | null, indent: string): Iterable<PlacedBlock> {
    for (const row of rowsByContainer.get(uid) ?? []) {
      const name = posix.basename(row.source_uid.slice(WORKSPACE_SOURCE_UID_PREFIX.length));
      const path = container === null ? name : `${container}/${name}`;
      const { source_uid: uid, hash } = row;
      yield { uid, path, container, hash, indent };
      if (row.hasWrittenText) {
        yield { uid, path: `${path}/text`, container: path, hash: null };
        continue;
      }
      // A quotation's own text holds all that is in it.
      if (row.isQuote) continue;
      yield* placeBelow(row.source_uid, path, row.isListItem ? indent + INDENT_IN_LIST_ITEM : indent);
    }
  }
  yield* placeBelow(null, null, "");
}

/** Such that the blocks below a file, each in a new line, are its text. */
function writeContent({ content: stored, metadata: json }: ContentRow, indent: string): string {
  const content = stored ?? "";
  const metadata = parseRecord(json) ?? {};
  const written = writtenMarkdownOf(content, metadata, []) ?? content;
  const lines = indent ? written.replace(/^(?=.)/gm, indent) : written;
  return metadata.gapBefore === true ? `\n${lines}` : lines;
}
