import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { buildBookmarkBlock, buildHighlightBlock, buildTextChildBlock } from "./bookmark-blocks.ts";
import type { RaindropBookmark, RaindropHighlight, RaindropSourceMode } from "./raindrop-bookmark.ts";
import type { RaindropContainerDateAccumulator } from "./raindrop-container-date-accumulator.ts";
import { type BlockDates, parseRaindropDate, resolveBookmarkDates } from "./raindrop-dates.ts";
import { raindropExcerptUid, raindropNoteUid } from "./source-uids.ts";

export interface RaindropBlockOptions {
  readonly sourceMode: RaindropSourceMode;
  /** Learns of the folders, whose blocks follow when all bookmarks are known. */
  readonly accumulator: RaindropContainerDateAccumulator;
  /** For bookmarks without a date. */
  readonly fallbackTimestamp?: Date;
  /** How many bookmarks went before, when they come page by page. */
  readonly startingBookmarkSequence?: number;
}

/** Each bookmark, followed by its excerpt, note and highlights. */
export function* buildRaindropBlocks(
  bookmarks: Iterable<RaindropBookmark>,
  {
    sourceMode,
    accumulator,
    fallbackTimestamp = new Date(0),
    startingBookmarkSequence = 0,
  }: RaindropBlockOptions,
): Generator<PluginBlockOutput> {
  let sequence = startingBookmarkSequence;
  for (const each of bookmarks) {
    const bookmark = { ...each, sourceMode };
    const dates = resolveBookmarkDates(bookmark, fallbackTimestamp);
    const container = accumulator.record(bookmark.folderPath, dates);
    const block = buildBookmarkBlock(bookmark, { container, sequence, ...dates });
    sequence += 1;
    yield block;
    yield* buildChildBlocks(bookmark, block.source_uid, dates);
  }
}

function* buildChildBlocks(
  bookmark: RaindropBookmark,
  container: string,
  dates: BlockDates,
): Generator<PluginBlockOutput> {
  const { sourceMode, excerpt, note, highlightItems = [] } = bookmark;
  let sequence = 1;
  const texts = [
    { blockType: "excerpt", uid: raindropExcerptUid(container), text: excerpt.trim() },
    { blockType: "note", uid: raindropNoteUid(container), text: note.trim() },
  ] as const;
  for (const child of texts.filter(({ text }) => text !== "")) {
    yield buildTextChildBlock({ ...child, sourceMode, container, sequence, ...dates });
    sequence += 1;
  }
  for (const highlight of highlightItems.filter(({ text }) => text.trim() !== "")) {
    const created = parseRaindropDate(highlight.created);
    const ownDates = created ? { ctime: created, mtime: created } : dates;
    const block = buildHighlightBlock(highlight, bookmark, { container, sequence, ...ownDates });
    yield block;
    yield* buildHighlightNote(highlight, block, bookmark);
    sequence += 1;
  }
}

function* buildHighlightNote(
  { note }: RaindropHighlight,
  { source_uid: container, ctime, mtime }: PluginBlockOutput,
  { sourceMode }: RaindropBookmark,
): Generator<PluginBlockOutput> {
  const text = note?.trim();
  if (!text) return;
  const place = { container, sequence: 1, ctime, mtime };
  yield buildTextChildBlock({
    ...place,
    uid: raindropNoteUid(container),
    text,
    blockType: "highlight-note",
    sourceMode,
  });
}
