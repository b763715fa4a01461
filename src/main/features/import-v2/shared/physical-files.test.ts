/*
 * Runs the file functions against a real temporary folder, new for each test, and looks at what
 * lies on the disk afterwards as well as at the results. Only a failing flush is simulated, since
 * a real disk can't be made to fail at will.
 */
import { existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import {
  fsAtomicWriteRename,
  fsCopyFile,
  fsMoveFile,
  fsReadDirectory,
  fsWriteFile,
  fsWriteFileExclusiveNoFollow,
  fsWriteFileOverwriteNoFollow,
} from "./physical-files.ts";

OTelLoggerFactory.setLogLevel("error");

const FAILURE = { normalizedOutputPath: "", success: false };
let folder: string;
let path: string;

beforeEach(() => {
  folder = tempFolder();
  path = join(folder, "a.txt");
});

// The flush is replaced on a prototype that all file handles share, so it must be put back.
afterEach(() => vi.restoreAllMocks());

const read = (file: string) => readFileSync(file, "utf8");
const done = (file: string) => ({ normalizedOutputPath: file, success: true });

it("creates a file only where nothing lies, for its owner alone", async () => {
  // The folder "b" doesn't exist: normalizing removes "b/.." from the path before the disk is
  // asked.
  expect(await fsWriteFileExclusiveNoFollow(`${folder}/b/../a.txt`, "one")).toEqual(done(path));
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(await fsWriteFileExclusiveNoFollow(path, "two")).toEqual(FAILURE);
  expect(read(path)).toBe("one");
  // The link leads nowhere. Following it would create "gone.txt", which is why its absence is
  // checked too.
  symlinkSync(join(folder, "gone.txt"), join(folder, "link"));
  expect(await fsWriteFileExclusiveNoFollow(join(folder, "link"), "two")).toEqual(FAILURE);
  expect(existsSync(join(folder, "gone.txt"))).toBe(false);
});

it("overwrites existing files, but not through a link", async () => {
  expect(await fsWriteFileOverwriteNoFollow(path, "one")).toEqual(FAILURE);
  // Longer than what replaces it, so a file that wasn't emptied first would show a rest of the old
  // text.
  writeFileSync(path, "a long text");
  expect(await fsWriteFileOverwriteNoFollow(path, "two")).toEqual(done(path));
  symlinkSync(path, join(folder, "link"));
  expect(await fsWriteFileOverwriteNoFollow(join(folder, "link"), "three")).toEqual(FAILURE);
  expect(read(path)).toBe("two");
});

it("copies and moves files", async () => {
  const inner = join(folder, "inner");
  mkdirSync(inner);
  await fsWriteFile(path, "one");
  expect(await fsCopyFile(path, join(folder, "b.txt"))).toEqual(done(join(folder, "b.txt")));
  expect(await fsMoveFile(path, inner)).toEqual(done(join(inner, "a.txt")));
  expect(await fsMoveFile(join(folder, "b.txt"), join(inner, "c.txt"))).toEqual(done(join(inner, "c.txt")));
  // With the flag set, the folder is taken as the name of the file itself, and a file can't be
  // renamed onto a folder. The listing below shows that "c.txt" stayed where it was.
  expect(await fsMoveFile(join(inner, "c.txt"), inner, true)).toEqual(FAILURE);
  const names = (await fsReadDirectory(folder, { recursive: true })).map(({ name }) => name);
  expect(names.sort()).toEqual(["inner", join("inner", "a.txt"), join("inner", "c.txt")]);
});

it("puts a finished file in the place of an old one", async () => {
  writeFileSync(path, "old");
  writeFileSync(`${path}.tmp`, "new");
  await fsAtomicWriteRename(`${path}.tmp`, path);
  expect(read(path)).toBe("new");
  // The first call used up the temporary file, so this one already fails on opening it and leaves
  // the finished file alone.
  await expect(fsAtomicWriteRename(`${path}.tmp`, path)).rejects.toThrow("ENOENT");
  expect(read(path)).toBe("new");
});

it.each([
  ["EINVAL", "new", "goes on where the file system can't flush"],
  ["EIO", "old", "keeps the old file when the new one may not be on the disk"],
])("after %s, %s is there: it %s", async (code, content) => {
  writeFileSync(path, "old");
  writeFileSync(`${path}.tmp`, "new");
  // Opened only to reach the prototype of file handles, as node:fs/promises doesn't export their
  // class.
  const file = await open(path);
  vi.spyOn(Object.getPrototypeOf(file), "datasync").mockRejectedValue(
    Object.assign(new Error(code), { code }),
  );
  await file.close();
  // Success gives undefined and a rejection gives its code, so one variable covers both cases.
  const outcome = await fsAtomicWriteRename(`${path}.tmp`, path).catch((error) => error.code);
  expect(outcome).toBe(code === "EINVAL" ? undefined : code);
  expect(read(path)).toBe(content);
});
