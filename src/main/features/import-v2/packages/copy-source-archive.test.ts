/*
 * Runs copySourceArchive on real folders and checks what it leaves: the copies, the record in
 * source-manifest.json, and the warnings or errors. openImport sets up an import in a fresh
 * temporary folder, with sources below source/ and the copies going to staging/data, and hands out
 * helpers to make sources, start the copy and read back the result. The cases go through the
 * archive types file, files, directory and manifest.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import type { SourceArchiveDescriptor } from "../framework/source-archive.ts";
import { copySourceArchive } from "./copy-source-archive.ts";
import { SourceManifestContentSchema } from "./source-manifest.ts";
import { resourceImport } from "./testing/resource-import.ts";

/**
 * The condition holds for any type and serves to split the union: a plain Omit over all archives
 * would keep only the fields that they share.
 */
type Undecided<Archive> = Archive extends unknown ? Omit<Archive, "containsEmbeddedMedia"> : never;

async function openImport() {
  const folder = tempFolder();
  const { context, tempDb } = await resourceImport(join(folder, "mail"), 1);
  const dataDir = join(folder, "staging", "data");
  // A source holds its own path as text, so a copy shows where it came from, and its size is the
  // length of that path.
  const source = (path: string) => {
    const sourcePath = join(folder, "source", path);
    mkdirSync(dirname(sourcePath), { recursive: true });
    writeFileSync(sourcePath, path);
    return { name: path, sourcePath, sizeBytes: path.length };
  };
  const archive = (info: Undecided<SourceArchiveDescriptor>) =>
    copySourceArchive(
      { containsEmbeddedMedia: false, ...info } as SourceArchiveDescriptor,
      dataDir,
      "import-1",
      "mbox",
      context,
    );
  const archived = () => readdirSync(dataDir, { recursive: true }).toSorted();
  const manifest = () => {
    const text = readFileSync(join(dataDir, "source-manifest.json"), "utf8");
    return SourceManifestContentSchema.parse(JSON.parse(text)).archive;
  };
  return { folder, context, tempDb, dataDir, source, archive, archived, manifest };
}

it("keeps a file with its age, and a record of it", async () => {
  const { tempDb, dataDir, source, archive, archived, manifest } = await openImport();
  const file = source("inbox.mbox");
  const written = new Date("2019-05-04T03:02:01.987Z");
  utimesSync(file.sourcePath, written, written);
  expect(await archive({ type: "file", file, description: "Mail" })).toMatchObject({
    files: ["inbox.mbox"],
    totalBytesCopied: 10,
  });
  expect(archived()).toEqual(["inbox.mbox", "source-manifest.json"]);
  expect(statSync(join(dataDir, "inbox.mbox")).mtime).toEqual(written);
  // An exact match: the record has the file's name and size, but not the path from which it came.
  expect(manifest()).toEqual({
    totalSizeBytes: 10,
    containsEmbeddedMedia: false,
    description: "Mail",
    type: "file",
    file: { name: "inbox.mbox", sizeBytes: 10 },
  });
  const effects = await tempDb.queryEffects({ effectType: "file_create" });
  // The record has an effect of its own, after that of the copy, which is also the sorted order
  // here.
  expect(effects.map(({ filePath }) => filePath)).toEqual(archived().map((name) => join(dataDir, `${name}`)));
});

it("keeps what a program in use has just written into its database", async () => {
  const { dataDir, source, archive } = await openImport();
  // The source made here only lends its folder; the database is a second file, folder.db, and goes
  // into the archive as chat.db.
  const file = { ...source("folder"), name: "chat.db" };
  const sourcePath = `${file.sourcePath}.db`;
  const live = new Database(sourcePath);
  // The connection stays open until the test ends, since closing the last one would move the log
  // into the database and leave nothing to prove.
  onTestFinished(() => void live.close());
  live.exec("PRAGMA journal_mode = WAL; CREATE TABLE message (text); INSERT INTO message VALUES ('Newest')");
  await archive({ type: "file", file: { ...file, sourcePath } });
  const copy = new Database(join(dataDir, "chat.db"), { readonly: true });
  onTestFinished(() => void copy.close());
  expect(copy.prepare("SELECT text FROM message").all()).toEqual([{ text: "Newest" }]);
});

it("keeps files apart whose names clash with each other, with the record or with what lies outside", async () => {
  const { dataDir, source, archive, archived, manifest } = await openImport();
  const names = ["Notes.txt", "notes.txt", "source-manifest.json", "../../metadata.json", "other.txt"];
  const files = names.map((name, index) => ({ ...source(`${index}`), name }));
  await archive({ type: "files", files });
  const stored = manifest().files!.map(({ name }) => name);
  // The first two differ only in case, which some file systems don't tell apart, so both get a
  // suffix. The third would clash with the record, and the fourth loses its folders, which led out
  // of the archive.
  expect(stored).toEqual([
    expect.stringMatching(/^Notes-\w{8}\.txt$/),
    expect.stringMatching(/^notes-\w{8}\.txt$/),
    expect.stringMatching(/^source-manifest-\w{8}\.json$/),
    "metadata.json",
    "other.txt",
  ]);
  expect(stored.map((name) => readFileSync(join(dataDir, name), "utf8"))).toEqual(["0", "1", "2", "3", "4"]);
  expect(archived()).toHaveLength(6);
});

it("keeps a folder without links, excluded entries and itself", async () => {
  const { folder, dataDir, source, archive, archived, manifest } = await openImport();
  for (const path of ["a.md", "sub/b.md", "sub/c.tmp", "sub/deps/x/d.md", ".git/config"]) source(path);
  symlinkSync("/etc", join(folder, "source", "link"));
  const info = {
    type: "directory",
    dirName: "all",
    totalSizeBytes: 0,
    excludePatterns: ["*.tmp", ".git/**", "deps/**"],
  } as const;
  // The 12 bytes are 4 for a.md and 8 for sub/b.md. The link isn't counted as skipped and shows
  // only in the record, as isPartial. The source is the folder that also holds staging/data, so
  // the copy lies within what it copies.
  expect(await archive({ ...info, sourcePath: folder })).toMatchObject({
    directories: ["all"],
    totalBytesCopied: 12,
    filesSkipped: 0,
  });
  expect(archived().filter((path) => /\.\w+$/.test(`${path}`))).toEqual([
    "all/source/a.md",
    "all/source/sub/b.md",
    "source-manifest.json",
  ]);
  expect(existsSync(join(dataDir, "all/staging/data/all"))).toBe(false);
  // Whoever reads the copy must not take the link's target for deleted.
  expect(manifest().directory).toMatchObject({ name: "all", fileCount: 2, isPartial: true });
});

it("only points to a source that stays where it is", async () => {
  const { archive, archived, manifest } = await openImport();
  const entries = [{ kind: "file", path: "a", sizeBytes: 3 }];
  await archive({ type: "manifest", rootPath: "/notes", entries });
  expect(archived()).toEqual(["source-manifest.json"]);
  // The total is 0 although the entry has 3 bytes, as nothing was copied.
  expect(manifest()).toMatchObject({ totalSizeBytes: 0, rootPath: "/notes", entries });
});

it("warns of what it could not keep, and fails the import only when that is required", async () => {
  const { context, archive, source, manifest } = await openImport();
  const files = [source("a"), { name: "b", sourcePath: "/nowhere", sizeBytes: 1 }];
  expect(await archive({ type: "files", files })).toMatchObject({ files: ["a"], filesSkipped: 1 });
  // The record lists both files, also the one that could not be copied.
  expect(manifest().files).toHaveLength(2);
  expect(context.warnings).toMatchObject([{ code: "SOURCE_ARCHIVE_INCOMPLETE" }]);

  // The same files as before: only the flag turns the warning into a failure.
  await expect(archive({ type: "files", files, required: true })).rejects.toThrow(
    "Required source archive could not be copied: 1 source file could not be archived",
  );
  const missing = { type: "directory", dirName: "d", sourcePath: "/nowhere", totalSizeBytes: 0 } as const;
  await expect(archive({ ...missing, required: true })).rejects.toThrow(
    /^Required source archive could not be copied: Required source archive directory copy failed: /,
  );
  expect(context.warnings.at(-1)).toMatchObject({ stage: "cleanup", code: "SOURCE_ARCHIVE_FAILED" });
});
