import { maxCharsPerSource } from "../../../../shared/context-packages/max-chars-per-source.ts";
import type { SourceSelector } from "../../../../shared/context-packages/source-selector.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { titleOf, writtenTextOf } from "../../../../shared/reading/title-of.ts";
import { type PlacedRow, showsText } from "../reading/document/arrange-rows.ts";
import { BranchTree } from "../reading/document/branch-tree.ts";
import { DocumentReader, type Reading } from "../reading/document/document-reader.ts";
import type { DocumentRow } from "../reading/document/document-row.ts";
import { shownPlaces } from "../reading/document/document-text.ts";
import { MOST_FETCHED_CHARS } from "../reading/document/fetched-text.ts";
import { fetchChosen } from "../reading/fetch-chosen.ts";
import { PACKAGE_BUDGET } from "./package-budget.ts";

const PAGE = 100;
const MOST_PASSAGES = PACKAGE_BUDGET.maxSources;
/** Of a passage. */
const MOST_CHARS = maxCharsPerSource(PACKAGE_BUDGET);

export interface Passages {
  readonly selectors: readonly SourceSelector[];
  /** Of the entries from which they come. */
  readonly titles: readonly string[];
  /** How many of them have no text at all. */
  readonly emptyCount: number;
  readonly words: number;
  /** Where only the beginning of each passage is taken. */
  readonly wordsOfBeginnings: number;
}

const BEGINNING_CHARS = 1200;

/** The vault's own numbers. What no source has any more is named by the id that it had there. */
export type PackedIds = readonly (number | string)[];

/** The text of entries in the order in which people read it, passage by passage. */
export async function gatherPassages(
  database: string,
  entries: PackedIds,
  reading: Reading,
): Promise<Passages> {
  /** An entry can lie in another one. */
  const ids = new Set<number>();
  const titles = new Set<string>();
  let words = 0;
  let wordsOfBeginnings = 0;
  let emptyCount = 0;
  /** What is gone or has no room is named all the same, so that the package tells of it. */
  const others: (number | string)[] = [];
  for (let first = 0; first < entries.length; first += PAGE) {
    const page = entries.slice(first, first + PAGE);
    if (ids.size >= MOST_PASSAGES) {
      others.push(...entries.slice(first));
      break;
    }
    const numbers = page.filter((entry) => typeof entry === "number");
    const blocks = new Map((await fetchChosen(database, numbers)).map((block) => [block._id, block]));
    for (const [index, entry] of page.entries()) {
      const block = typeof entry === "number" ? blocks.get(entry) : undefined;
      if (block && ids.size < MOST_PASSAGES) {
        const name = nameInProject(block);
        const passages = (await listPassages(database, block._id, reading)).filter(
          ({ id }) => name === undefined || id !== block._id,
        );
        if (passages[0]) titles.add(titleOf({ content: writtenTextOf(block) || name || passages[0].source }));
        else emptyCount += 1;
        for (const passage of passages) {
          if (ids.has(passage.id)) continue;
          ids.add(passage.id);
          words += measureWords(passage, MOST_CHARS);
          wordsOfBeginnings += measureWords(passage, BEGINNING_CHARS);
        }
      } else others.push(entry);
      reading.onProgress(Math.max((first + index + 1) / entries.length, ids.size / MOST_PASSAGES));
    }
  }
  return {
    selectors: [...selectBlocks([...ids]), ...selectOthers(others)],
    titles: [...titles],
    emptyCount,
    words,
    wordsOfBeginnings,
  };
}

/** Nobody reads them, so their order doesn't matter, and in that of their ids they are found at once. */
function selectOthers(ids: PackedIds): SourceSelector[] {
  const numbers = ids.filter((id) => typeof id === "number").toSorted((one, other) => one - other);
  const sourceUids = ids.filter((id) => typeof id === "string");
  return [
    ...selectBlocks(numbers),
    ...(sourceUids.length > 0 ? [{ type: "source-uid-roots", sourceUids } as const] : []),
  ];
}

export const selectBlocks = (ids: readonly number[]): SourceSelector[] =>
  toAscendingRuns(ids).map((blockIds) => ({ type: "block-roots", blockIds }));

/** The first block of a document in a project has a name and no text. */
function nameInProject({ metadata }: UiBlock): string | undefined {
  const { type, name } = (metadata ?? {}) as { readonly type?: unknown; readonly name?: unknown };
  if (type === "document_root") return "Document";
  return type === "named_view_root" && typeof name === "string" ? name : undefined;
}

/** As the document shows them: nothing is said twice, and of a conversation with branches only one is there. */
async function listPassages(database: string, id: number, { signal }: Reading): Promise<DocumentRow[]> {
  const reading = { signal, onProgress: () => {} };
  const rows = await new DocumentReader(database, id).readPart(id, undefined, reading, MOST_FETCHED_CHARS);
  const tree = new BranchTree(rows.filter(({ depth }) => depth === 1));
  const hidden = tree.hasForks ? tree.findPath(new Map()).hidden : undefined;
  const places = shownPlaces(rows.filter(({ line }) => !hidden?.has(line[1]!)));
  // A message may be nothing but a file, or only its own block knows what came with it.
  const isPassage = (place: PlacedRow) => showsText(place) || place.row.attachments.length > 0;
  return places.filter(isPassage).map(({ row }) => row);
}

const CHARS_PER_WORD = 6;

/** The text of a file outside of the vault is read only for the package itself. */
function measureWords({ source, fileInPlace }: DocumentRow, mostChars: number): number {
  const { size_bytes: size } = fileInPlace?.isText ? fileInPlace.properties : {};
  const ofFile = typeof size === "number" ? Math.round(Math.min(size, mostChars) / CHARS_PER_WORD) : 0;
  return countWords(source.slice(0, mostChars)) + ofFile;
}

/** Each sign of Chinese and Japanese counts as a word. */
const WORDS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{N}]+/gu;
const countWords = (text: string): number => text.match(WORDS)?.length ?? 0;

/** Blocks that are picked together come in the order of their ids. */
export function toAscendingRuns(ids: readonly number[]): number[][] {
  const runs: number[][] = [];
  for (const id of new Set(ids)) {
    const run = runs.at(-1);
    if (run && run.at(-1)! < id) run.push(id);
    else runs.push([id]);
  }
  return runs;
}
