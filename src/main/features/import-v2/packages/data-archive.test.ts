/*
 * Tests how the archive of an event's source is given up: the marker in `metadata.json` on one
 * side, the measuring and deleting of `data/` on the other. Each test works on real files in a
 * fresh folder that holds one event with a small archive and, at first, no metadata. Tests that
 * need metadata write it themselves.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import {
  DataArchiveReclaimError,
  hasDataArchivePrunedMarker,
  readDataArchivePrunedMarker,
  writeDataArchivePrunedMarker,
} from "./data-archive-marker.ts";
import {
  directorySizeBytes,
  getDataArchiveBytes,
  hasDataArchive,
  reclaimDataArchive,
} from "./reclaim-data-archive.ts";

const EVENT = 3;
/**
 * The 7 bytes are those of the two files written below: 2 for "{}" and 5 for "Hello".
 */
const MARKER = { prunedAt: 1_700_000_000_000, reclaimedBytes: 7, rewindTipSequence: 5 };

let datastoreDir: string;
let packageDir: string;

beforeEach(() => {
  datastoreDir = tempFolder();
  packageDir = join(datastoreDir, "events", String(EVENT));
  mkdirSync(join(packageDir, "data/export/notes"), { recursive: true });
  writeFileSync(join(packageDir, "data/source-manifest.json"), "{}");
  writeFileSync(join(packageDir, "data/export/notes/a.md"), "Hello");
});

function writeMetadata(metadata: unknown): void {
  writeFileSync(join(packageDir, "metadata.json"), JSON.stringify(metadata));
}

describe("the marker of a reclaimed archive", () => {
  it("joins what the metadata says already, and replaces an earlier one", async () => {
    // `pruned` stands for a neighbour that has to survive. The earlier marker differs from the new
    // one in `prunedAt` alone.
    const metadata = { sequence: EVENT, pruned: { at: 1 }, dataArchivePruned: { ...MARKER, prunedAt: 1 } };
    writeMetadata(metadata);
    await writeDataArchivePrunedMarker(datastoreDir, EVENT, MARKER);
    const written = readFileSync(join(packageDir, "metadata.json"), "utf8");
    // Compares the text and not the parsed object, so the order of the keys and the indentation
    // count too.
    expect(written).toBe(JSON.stringify({ ...metadata, dataArchivePruned: MARKER }, null, 2));
    expect(await readDataArchivePrunedMarker(datastoreDir, EVENT)).toEqual(MARKER);
  });

  it("is refused for an event without metadata", async () => {
    const written = writeDataArchivePrunedMarker(datastoreDir, EVENT, MARKER);
    await expect(written).rejects.toThrow(DataArchiveReclaimError);
    await expect(written).rejects.toThrow(
      /no metadata\.json for event 3 \(.+\)\. Refusing to delete data\/\.$/,
    );
    // The refusal must not create the missing `metadata.json` either.
    expect(readdirSync(packageDir)).toEqual(["data"]);
  });

  it.each([
    ["no file", undefined, false],
    ["no marker", {}, false],
    ["a damaged one", { dataArchivePruned: { prunedAt: "today" } }, true],
  ])("is not read from %s", async (_, metadata, isMarked) => {
    if (metadata) writeMetadata(metadata);
    // The damaged marker has a string for `prunedAt`, so the schema rejects it and null comes
    // back. Its key is there all the same, which is enough for `hasDataArchivePrunedMarker` to say
    // true.
    expect(await readDataArchivePrunedMarker(datastoreDir, EVENT)).toBeNull();
    expect(await hasDataArchivePrunedMarker(datastoreDir, EVENT)).toBe(isMarked);
  });

  it("is not taken for missing when the metadata can't be read", async () => {
    // JSON that breaks off has to throw. An answer of false would pass the archive off as not
    // given up.
    writeFileSync(join(packageDir, "metadata.json"), '{"dataArchivePruned":');
    await expect(hasDataArchivePrunedMarker(datastoreDir, EVENT)).rejects.toThrow(SyntaxError);
  });
});

describe("an archive", () => {
  it("is as large as its files, links left out", async () => {
    // The link leads back into the archive. If it were followed, "Hello" would count twice and the
    // size would be 12.
    symlinkSync(join(packageDir, "data/export"), join(packageDir, "data/link"));
    expect(await getDataArchiveBytes(datastoreDir, EVENT)).toBe(7);
    expect(await directorySizeBytes(join(datastoreDir, "missing"))).toBe(0);
  });

  it("goes with what an interrupted deletion has left, and nothing else does", async () => {
    writeMetadata({});
    for (const leftover of ["a", "b"]) {
      // Two leftovers, so that removing just the first one found would not pass.
      mkdirSync(join(packageDir, `.data.tail-pruning-${leftover}/export`), { recursive: true });
    }
    await reclaimDataArchive(datastoreDir, EVENT);
    expect(readdirSync(packageDir)).toEqual(["metadata.json"]);
    expect(await hasDataArchive(datastoreDir, EVENT)).toBe(false);
    // A second call, and one for an event without a folder, have nothing to delete and must still
    // resolve.
    await reclaimDataArchive(datastoreDir, EVENT);
    await reclaimDataArchive(datastoreDir, EVENT + 1);
  });
});
