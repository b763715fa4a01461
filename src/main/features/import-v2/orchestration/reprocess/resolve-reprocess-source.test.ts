/*
 * Tests the choice of an archived source and its extraction against a temporary vault database and
 * real files. `addEvent` writes the rows from which an event is chosen, while `archive` writes
 * files and a manifest where `dataDir` points. The two don't depend on each other, so a test can
 * have an event without an archive, or an archive that only an unnumbered event names. Database
 * and folder are new for each test, which lets the tests reuse the same guid and sequence numbers.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { SourceManifest } from "../../packages/source-manifest.ts";
import { extractReprocessSource, mimeTypeForFileName } from "./extract-reprocess-source.ts";
import { resolveReprocessSource } from "./resolve-reprocess-source.ts";

const GUID = "mail";
/**
 * The test of the copy compares file times with this one. Its 987 milliseconds would expose a copy
 * that keeps whole seconds only.
 */
const WRITTEN = new Date("2019-05-04T03:02:01.987Z");

let vault: QueryConnection;
let vaultPath: string;

beforeEach(() => {
  vault = tempVault();
  vaultPath = tempFolder();
});

const dataDir = (sequence: number) => join(vaultPath, "datastores", GUID, "events", String(sequence), "data");

/**
 * Without a sequence the event's path still says 9, so a result of 9 shows that the unnumbered
 * event was chosen. `values` is spread last and can add or replace columns, as the rewinds do.
 */
function addEvent(table: string, sequence: number | null, values: object = {}, ctime = sequence ?? 0): void {
  const event_id = addRow(vault, "event", { ctime, type: addRow(vault, "event_type", {}) });
  const event_package_path = `vault://1/datastores/${GUID}/events/${sequence ?? 9}/metadata.json`;
  const row = {
    event_id,
    datastore: null,
    datastore_guid: GUID,
    event_sequence: sequence,
    event_package_path,
  };
  addRow(vault, table, { ...row, ...values });
}

/**
 * Each file holds its own name as text and gets a fixed time, so a test can tell from a copy which
 * file it came from and whether its age was kept.
 */
function archive(
  sequence: number,
  content: Partial<SourceManifest["archive"]>,
  files: readonly string[],
): void {
  for (const name of files) {
    const path = join(dataDir(sequence), name);
    mkdirSync(join(path, ".."), { recursive: true });
    writeFileSync(path, name);
    utimesSync(path, WRITTEN, WRITTEN);
  }
  const manifest = {
    schemaVersion: "1",
    archivedAt: "",
    importId: "import",
    datasourceName: "mbox",
    archive: { totalSizeBytes: 1, containsEmbeddedMedia: false, ...content },
  };
  mkdirSync(dataDir(sequence), { recursive: true });
  writeFileSync(join(dataDir(sequence), "source-manifest.json"), JSON.stringify(manifest, null, 2));
}

const resolve = () => resolveReprocessSource(vault, vaultPath, GUID);

/**
 * The 4 bytes are only what the manifest claims. The file `a` holds one byte, which does no harm
 * because resolving checks that files exist and not how large they are.
 */
const file = (name: string) => ({ type: "file", file: { name, sizeBytes: 4 } }) as const;

type Rewind = readonly [target: number, sourceTip: number];

// Each row gives the imported sequences, the rewinds and the sequence expected. A rewind is itself
// an event, numbered one after its source tip. In the third row `[1, 3]` becomes event 4, import 5
// follows, and `[4, 5]` becomes event 6. That leads back to the state at 4, which was the state at
// 1, so 1 is expected.
it.each<[string, number[], Rewind[], number]>([
  ["no rewind", [1, 2, 3], [], 3],
  ["a rewind", [1, 2, 3], [[1, 3]], 1],
  [
    "a rewind to that rewind, after another import",
    [1, 2, 3, 5],
    [
      [1, 3],
      [4, 5],
    ],
    1,
  ],
  [
    "a rewind that takes the first one back",
    [1, 2, 3],
    [
      [1, 3],
      [3, 4],
    ],
    3,
  ],
  ["an import after a rewind", [1, 2, 3, 5], [[1, 3]], 5],
  [
    "a rewind to when the source had been parsed anew after another rewind",
    [1, 2, 3, 6],
    [
      [1, 3],
      [5, 6],
    ],
    1,
  ],
])("after %s, takes the newest import that still counts", async (_, sequences, rewinds, expected) => {
  for (const sequence of sequences) {
    // By their numbers: somebody may have put back the clock.
    addEvent(sequence === 1 ? "event_import" : "event_update", sequence, {}, 9 - sequence);
    // All the sequences get a complete archive, so only the choice of the event can decide the
    // result.
    archive(sequence, file("a"), ["a"]);
  }
  for (const [target_sequence, source_tip_sequence] of rewinds) {
    const rewind = { target_sequence, source_tip_sequence };
    addEvent("event_rewind", source_tip_sequence + 1, rewind);
  }
  expect(await resolve()).toMatchObject({ ok: true, source: { eventSequence: expected } });
});

it("minds no event without a number", async () => {
  addEvent("event_update", 2);
  addEvent("event_import", null);
  // The rewind to 1 undoes update 2, which leaves the unnumbered import, whose path leads to
  // archive 9.
  addEvent("event_rewind", 3, { target_sequence: 1, source_tip_sequence: 2 });
  archive(9, file("a"), ["a"]);
  expect(await resolve()).toMatchObject({ source: { eventSequence: 9 } });
});

// The steps build on each other: each one removes the cause of the refusal before it, or adds one
// that is noticed earlier.
it("says what is missing", async () => {
  const refusal = async () => ((await resolve()) as { error: { code: string } }).error;
  expect(await refusal()).toMatchObject({ code: "NO_EVENTS" });
  addEvent("event_import", 1);
  expect(await refusal()).toMatchObject({ code: "MANIFEST_MISSING" });
  // The manifest names `a` and `b`, but only `a` is written, so the message must name `b`.
  archive(
    1,
    {
      type: "files",
      files: [
        { name: "a", sizeBytes: 1 },
        { name: "b", sizeBytes: 1 },
      ],
    },
    ["a"],
  );
  expect(await refusal()).toMatchObject({
    code: "SOURCE_FILE_MISSING",
    message: expect.stringContaining("missing b."),
    manifest: { archive: { type: "files" } },
  });
  writeFileSync(join(dataDir(1), "source-manifest.json"), "{}");
  expect(await refusal()).toMatchObject({ code: "MANIFEST_INVALID" });
  // The invalid manifest is still there. The marker must win over it, because it is read first.
  const dataArchivePruned = { prunedAt: 1, reclaimedBytes: 1, rewindTipSequence: 2 };
  writeFileSync(join(dataDir(1), "../metadata.json"), JSON.stringify({ dataArchivePruned }));
  expect(await refusal()).toMatchObject({ code: "NO_SOURCE_DATA" });
});

it("reads of a large folder's manifest only where the folder lies", async () => {
  addEvent("event_import", 1);
  const entries = Array.from({ length: 5000 }, (_, index) => ({ kind: "file", path: `file-${index}` }));
  // No files are written, and yet the source resolves, so the entries of such a manifest aren't
  // looked for in the archive. The empty `entries` below matches only an empty list, which shows
  // that the 5000 were left out.
  archive(1, { type: "manifest", rootPath: "/home/ann/notes", entries }, []);
  expect(await resolve()).toMatchObject({
    source: { manifest: { archive: { rootPath: "/home/ann/notes", entries: [] } } },
  });
});

describe("the copy of an archive", () => {
  let temporaryRoot: string;

  beforeEach(() => {
    addEvent("event_import", 1);
    temporaryRoot = tempFolder();
  });

  // Resolves first, so a refusal there would also reject. The tests of refused archives therefore
  // compare the message, to be sure that the extraction itself threw.
  async function extract() {
    const resolution = await resolve();
    if (!resolution.ok) throw new Error(resolution.error.message);
    return extractReprocessSource({ source: resolution.source, temporaryRoot });
  }

  it("bears the names and the age of the files", async () => {
    archive(1, { type: "directory", directory: { name: "notes", fileCount: 1 } }, ["notes/sub/a.md"]);
    const { tempDir, importSource } = await extract();
    expect(importSource).toEqual({ type: "directory", path: join(tempDir, "notes"), recursive: true });
    const copy = join(tempDir, "notes/sub/a.md");
    expect(readFileSync(copy, "utf8")).toBe("notes/sub/a.md");
    expect(statSync(copy).mtime).toEqual(WRITTEN);

    // Both archives belong to event 1, so the first has to go before the second takes its place.
    rmSync(dataDir(1), { recursive: true });
    archive(1, { ...file("in/Notes.TXT"), type: "archive" }, ["in/Notes.TXT"]);
    const single = await extract();
    const path = join(single.tempDir, "in/Notes.TXT");
    // The size is the manifest's 4, though the file holds the 12 characters of its name.
    const described = { type: "file", path, name: "in/Notes.TXT", size: 4, mimeType: "text/plain" };
    expect(single.importSource).toEqual(described);
  });

  it.each<[Partial<SourceManifest["archive"]>, string]>([
    [file("../metadata.json"), "Path traversal detected in manifest file name"],
    [{ type: "manifest", rootPath: "/", entries: [] }, "Cannot extract a 'manifest' archive"],
    [{ type: "files", files: [] }, 'Source manifest has type "files" but no files info'],
  ])("of %j is refused, and leaves nothing", async (content, message) => {
    archive(1, content, []);
    // The first case names this file. Were it absent, resolving would already report a missing
    // file and the path check would never be reached.
    writeFileSync(join(dataDir(1), "../metadata.json"), "{}");
    await expect(extract()).rejects.toThrow(message);
    expect(readdirSync(temporaryRoot)).toEqual([]);
  });

  // Only the last extension counts, in upper or lower case, and a name without one gets the
  // general binary type.
  it.each([
    ["Notes.TXT", "text/plain"],
    ["graph.tar.gz", "application/gzip"],
    ["README", "application/octet-stream"],
  ])("calls %s %s", (name, mimeType) => {
    expect(mimeTypeForFileName(name)).toBe(mimeType);
  });
});
