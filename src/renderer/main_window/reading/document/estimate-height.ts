import type { PlacedRow } from "./arrange-rows.ts";
import { showsText } from "./arrange-rows.ts";

/** Of blocks that haven't been fetched. */
export const UNKNOWN_HEIGHT = 56;
const LINE_HEIGHT = 23;
const LINE_CHARS = 88;
const SPACE = 10;
const SPEAKER_HEIGHT = 54;
const ASIDES_HEIGHT = 32;
const FILE_HEIGHT = 60;

/** What a row will take, about, until it is drawn. */
export function estimateHeight(place: PlacedRow): number {
  const { row, hasSpeaker, asides, isOpen } = place;
  const isShown = !row.aside || isOpen;
  const isLine = asides?.head === place;
  const lines = row.source
    .split("\n")
    .reduce((sum, line) => sum + Math.ceil((line.length || 1) / LINE_CHARS), 0);
  return (
    Number(hasSpeaker) * SPEAKER_HEIGHT +
    Number(isLine) * ASIDES_HEIGHT +
    Number(isShown) * row.attachments.length * FILE_HEIGHT +
    Number(isShown && showsText(place)) * (SPACE + lines * LINE_HEIGHT)
  );
}
