/*
 * Writes a file of made-up notes, one JSON object per line. A line lists its texts without naming
 * any parent: the place of a text in the list settles that, and parentOf works it out.
 */
import { closeSync, openSync, writeSync } from "node:fs";
import { seededRandom, ZipfText } from "./zipf-text.ts";

/** One line of the source: a note with its blocks, each of which has ten below it while there are any. */
export interface SourceTree {
  readonly uid: string;
  readonly time: number;
  readonly texts: readonly string[];
}

const CHILDREN = 10;
const KNOWN_TEXTS = 50_000;
const FIRST_TIME = Date.UTC(2020, 0, 1);

export function parentOf(index: number): number | undefined {
  // Places 1 to 10 lie below 0, and 11 to 20 below 1. The root has no parent.
  return index === 0 ? undefined : Math.floor((index - 1) / CHILDREN);
}

export function writeSourceTrees(path: string, trees: number, blocksPerTree: number): void {
  const random = seededRandom(1);
  const text = new ZipfText(random);
  const texts = Array.from({ length: KNOWN_TEXTS }, () => text.words(1 + Math.floor(random() * 15)));
  const file = openSync(path, "w");
  for (let index = 0; index < trees; index += 1) {
    const first = index * blocksPerTree;
    // Texts are taken in turn from the known ones and start over after 50,000, so text 60,000 is
    // the same as text 10,000.
    const tree: SourceTree = {
      uid: `note-${index}`,
      time: FIRST_TIME + index,
      texts: Array.from({ length: blocksPerTree }, (_, place) => texts[(first + place) % KNOWN_TEXTS]!),
    };
    writeSync(file, `${JSON.stringify(tree)}\n`);
  }
  closeSync(file);
}
