/*
 * Checks the comparison of snapshots against a plain count of blocks, on random chains of four
 * snapshots that begin with 4000 blocks. Each step changes, removes, inserts and moves blocks, and
 * hands the snapshot returned by one comparison to the next, so that its anchors are put to the
 * test as well.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { randomFrom, upTo } from "../../../../libs/testing/random-from.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { toCsvLine } from "../csv-line.ts";
import { anchorSnapshot, compareSnapshots } from "./compare-snapshots.ts";

const HEADER = ["sourceUid", "content", "diff_type", "changes", "is_boundary", "is_entry"];

type Row = readonly [uid: string, content: string, diffType: string];

function writeSnapshot(path: string, rows: readonly Row[]): string {
  // Only modified blocks carry changes. The others end in a way that the comparison may ignore.
  const lines = rows.map((row) => toCsvLine([...row, row[2] === "modified" ? '[{"a":1}]' : "[]", 0, 1]));
  writeFileSync(path, toCsvLine(HEADER) + lines.join(""));
  return path;
}

/** How much more often each block stands among the others. */
function subtract(some: readonly Row[], others: readonly Row[]): Map<string, number> {
  const surplus = new Map<string, number>();
  const add = ([uid, content]: Row, count: number) => {
    const block = `${uid} ${content}`;
    const sum = (surplus.get(block) ?? 0) + count;
    // A block told for both snapshots, as a moved one may be, comes to -1 + 1 = 0 and must leave
    // no trace, or the maps would differ.
    if (sum === 0) surplus.delete(block);
    else surplus.set(block, sum);
  };
  for (const row of some) add(row, -1);
  for (const row of others) add(row, 1);
  return surplus;
}

it.each(upTo(12))(
  "finds exactly what two snapshots don't share, wherever it stands (case %i)",
  async (seed) => {
    const pick = randomFrom(seed + 1);
    const length = () => pick([0, 1, 50, 1500]);
    const block = (uid: string): Row => {
      // Quotes, commas, line feeds and characters of two bytes make it hard to tell where a record
      // ends.
      const content = `"${uid}",\n${"é ".repeat(pick([1, 200]))}`;
      return [uid, content, pick(["added", "modified", "unchanged"])];
    };
    const folder = tempFolder();
    let rows = upTo(4000).map((index) => block(`block-${index}`));
    let snapshot = await anchorSnapshot(writeSnapshot(join(folder, "0.csv"), rows));
    for (const step of [1, 2, 3]) {
      const next = rows.map(([uid, content, diffType]): Row => {
        // About 8 of 4000 blocks get new content. Others may only turn to "unchanged", which must
        // not count as a difference.
        return pick(upTo(500)) === 0 ? block(uid) : [uid, content, pick(["unchanged", diffType])];
      });
      next.splice(pick(upTo(next.length)), length());
      next.splice(
        pick(upTo(next.length)),
        0,
        ...upTo(length()).map((index) => block(`new-${step}-${index}`)),
      );
      next.push(...next.splice(pick(upTo(next.length)), length()));
      const told: [Row[], Row[]] = [[], []];
      const path = writeSnapshot(join(folder, `${step}.csv`), next);
      snapshot = await compareSnapshots(snapshot, path, ({ newer, older }) => {
        // The columns keep the order of `HEADER`, so name and content come first, and `subtract`
        // looks at nothing else.
        told[0].push(...newer.map((record) => Object.values(record) as unknown as Row));
        told[1].push(...older.map((record) => Object.values(record) as unknown as Row));
      });
      expect(subtract(...told)).toEqual(subtract(rows, next));
      rows = next;
    }
  },
);
