/*
 * Guesses a row's height from its text and from what is shown around it, so that the window can
 * lay out rows it hasn't measured yet.
 */
import type { PlacedRow } from "./arrange-rows.ts";
import { showsText, sourcesBelow } from "./arrange-rows.ts";
import { FIRST_CHARS } from "./fetched-text.ts";
import { FIRST_SOURCES } from "./web-sources.ts";

/** Of blocks that haven't been fetched. */
export const UNKNOWN_HEIGHT = 56;
const LINE_HEIGHT = 23;
const LINE_CHARS = 88;
const SPACE = 10;
const SPEAKER_HEIGHT = 54;
const MONTH_HEIGHT = 44;
const ASIDES_HEIGHT = 32;
const FILE_HEIGHT = 60;
const SOURCE_HEIGHT = 24;

/** What a row will take, about, until it is drawn. */
export function estimateHeight(place: PlacedRow): number {
  const { row, hasSpeaker, asides, isOpen } = place;
  const isShown = !row.aside || isOpen;
  // Only the row that heads a group of asides bears the group's line.
  const isLine = asides?.head === place;
  const sourceCount = sourcesBelow(place)?.list.length ?? 0;
  // An empty line still takes one: 200 characters, an empty line and a short one give 3 + 1 + 1 =
  // 5 lines, so 10 + 5 * 23 = 125 pixels.
  const lines = row.source
    .slice(0, FIRST_CHARS.text)
    .split("\n")
    .reduce((sum, line) => sum + Math.ceil((line.length || 1) / LINE_CHARS), 0);
  return (
    Number(place.newMonth !== null) * MONTH_HEIGHT +
    Number(hasSpeaker) * SPEAKER_HEIGHT +
    Number(isLine) * ASIDES_HEIGHT +
    Number(isShown) * row.attachments.length * FILE_HEIGHT +
    Number(isShown && sourceCount > 0) * (2 + Math.min(sourceCount, FIRST_SOURCES)) * SOURCE_HEIGHT +
    Number(isShown && showsText(place)) * (SPACE + lines * LINE_HEIGHT)
  );
}
