/*
 * Tests the file-system facade on real files in a fake desktop's user data folder, along with the
 * size formatter and the directory tree reader. Only the save dialog's answers are scripted. The
 * tests share one folder and leave their files in it, so each new test needs names that aren't
 * taken yet.
 */
import { mkdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { FileFolderItem } from "../../libs/file-folder-item.ts";
import { FakeDesktop } from "../testing/fake-desktop.ts";
import { FileSystemInterface } from "./file-system-interface.ts";
import { formatFileSize } from "./format-file-size.ts";
import { readDirectoryTree } from "./read-directory-tree.ts";

const files = new FileSystemInterface();
let desktop: FakeDesktop;
let folder: string;

// The desktop comes first because the folder lies within its user data. The five bytes of "first"
// are the file size expected below.
beforeAll(() => {
  desktop = new FakeDesktop();
  folder = join(desktop.userData, "files");
  mkdirSync(join(folder, "photos/2024"), { recursive: true });
  writeFileSync(join(folder, "photos/a.txt"), "first");
  writeFileSync(join(folder, "photos/2024/b.txt"), "second");
});
afterAll(() => desktop.shutdown());

/**
 * Builds only the fields needed here, which is why it is cast. Both flags start as false, and the
 * computed key then sets the chosen one.
 */
const item = (name: string, modified: number, kind: "isFile" | "isDirectory" = "isFile") =>
  ({
    name,
    path: `/x/${name}`,
    isFile: false,
    isDirectory: false,
    [kind]: true,
    modifiedTime: new Date(modified),
  }) as unknown as FileFolderItem;

describe("FileSystemInterface", () => {
  it("describes a file by its normalised path and its earliest time", async () => {
    const path = join(folder, "photos/a.txt");
    // The access time becomes 2 s and the modification time 1 s after the epoch. The file was made
    // just now, so the earliest time is 1 s.
    utimesSync(path, new Date(2_000), new Date(1_000));
    // The detour through 2024 and back must collapse to photos/a.txt.
    const described = await files.getFileFolderItem(`${folder}/photos/2024/.././a.txt`);
    expect(described).toMatchObject({
      name: "a.txt",
      path,
      directoryPath: join(folder, "photos"),
      extension: ".txt",
      fileSize: 5,
      createdTime: new Date(1_000),
      isFile: true,
    });
  });

  it("lists links as what they lead to, and those that lead nowhere too", async () => {
    const links = join(folder, "links");
    mkdirSync(links);
    symlinkSync(join(folder, "photos"), join(links, "album"));
    // Its target doesn't exist, so following this link fails; it must still be listed, as
    // something other than a folder.
    symlinkSync(join(folder, "gone"), join(links, "lost"));
    const listed = (await files.getContentsOfFolder(links)).map(({ name, isDirectory }) => [
      name,
      isDirectory,
    ]);
    // Sorted first, so the test doesn't depend on the order in which the folder is read.
    expect(listed.toSorted()).toEqual([
      ["album", true],
      ["lost", false],
    ]);
  });

  // The times 1 to 5 give a clear order by age. A file and a folder share the name "log", so the
  // isFile filter has something to tell apart.
  const items = [
    item("b.log", 1),
    item("a.LOG", 3),
    item("log", 2),
    item("ab.txt", 4),
    item("log", 5, "isDirectory"),
  ];
  // A limit of 0 means no limit, and without a sort the newest comes first. The ending "log"
  // matches a.LOG despite its case and also the bare name "log". Patterns combine: a.LOG and
  // ab.txt contain an "a", and the negated pattern then removes ab.txt.
  it.each([
    ["newest first", undefined, undefined, 2, ["log", "ab.txt"]],
    ["by ending", { isFile: true, extensions: ["log"] }, undefined, 0, ["a.LOG", "log", "b.log"]],
    [
      "by patterns",
      { isFile: true, fileNames: [{ regex: /a/g }, { regex: /b/, negate: true }] },
      undefined,
      0,
      ["a.LOG"],
    ],
    [
      "by name",
      { isFile: true },
      { type: "name" as const, direction: "asc" as const },
      0,
      ["a.LOG", "ab.txt", "b.log", "log"],
    ],
  ])("filters and sorts items: %s", (_case, filter, sort, limit, expected) => {
    expect(files.filterFileFolderItems(items, filter, sort, limit).map(({ name }) => name)).toEqual(expected);
  });

  it("copies a file, but never over another one", async () => {
    const source = join(folder, "photos/a.txt");
    const target = join(folder, "copy.txt");
    expect(await files.copyFile(source, target)).toEqual({ normalizedOutputPath: target, success: true });
    // Changed so that an overwrite would be noticed: the target must not return to "first".
    writeFileSync(target, "changed");
    expect(await files.copyFile(source, target)).toEqual({ normalizedOutputPath: "", success: false });
    expect(readFileSync(target, "utf8")).toBe("changed");
    // A missing source rejects, unlike an occupied target, which is answered with success false.
    await expect(files.copyFile(join(folder, "gone"), join(folder, "new"))).rejects.toThrow("ENOENT");
  });

  it("saves a text where the user wants it", async () => {
    const filePath = join(folder, "saved.txt");
    desktop.saveDialog.mockResolvedValueOnce({ canceled: false, filePath });
    desktop.saveDialog.mockResolvedValueOnce({ canceled: true });
    // The list's elements are awaited in turn, so the first call takes the accepted answer and the
    // second the cancelled one.
    const outcomes = [await files.saveFileToOS("text", { msg: "Where?" }), await files.saveFileToOS("text")];
    expect(outcomes.map(({ status }) => status)).toEqual(["success", "cancelled"]);
    expect(readFileSync(filePath, "utf8")).toBe("text");
    expect(desktop.saveDialog.mock.calls[0]![0]).toMatchObject({ title: "Save File", message: undefined });
  });

  it("writes and reads large texts as streams, and reports a folder that is missing", async () => {
    const path = join(folder, "large.txt");
    // Each character takes two bytes in UTF-8, which makes 400,000 bytes, more than one default
    // chunk of 64 KiB in a Node file stream.
    const text = "é".repeat(200_000);
    await files.writeFileWithStream(path, text);
    expect(await files.readTextFileWithStream(path)).toBe(text);
    await expect(files.writeFileWithStream(join(folder, "gone/large.txt"), text)).rejects.toThrow("ENOENT");
  });

  it("zips files with their folders, none of them above the archive's root", async () => {
    const archive = join(folder, "photos.zip");
    // The last path resolves to a file next to the shared folder. The archive's root is that
    // folder, taken from photos/a.txt, so this file lies outside it.
    const paths = ["photos/a.txt", "photos/2024/b.txt", "../config.txt"].map((path) => join(folder, path));
    writeFileSync(paths[2]!, "outside");
    const sources = await Promise.all(paths.map((path) => files.getFileFolderItem(path)));
    await files.createZipFromFiles(sources, archive);
    // Latin-1 gives one character for each byte, and a zip stores its entry names uncompressed, so
    // they can be searched as text.
    const content = readFileSync(archive, "latin1");
    for (const name of ["photos/a.txt", "photos/2024/b.txt", "config.txt"]) expect(content).toContain(name);
    expect(content).not.toContain("../");
  });

  it("finds where programs keep their data", async () => {
    const appData = files.getOsAppDataPath();
    const at = (keyword: string, subPath?: string | string[]) =>
      files.getApplicationDataLocation(keyword, subPath);
    expect(await at("Roam")).toBe(join(appData, "Roam Research/backups"));
    expect(await at("roam", ["graph", "uploads"])).toBe(join(appData, "Roam Research/graph/uploads"));
    await expect(at("Nothing")).rejects.toThrow("Unknown datasource Nothing");

    const backups = join(appData, "Apple Computer/MobileSync/Backup");
    const storeBackups = join(files.getOsHomeUserPath(), "Apple/MobileSync/Backup");
    // The order of these steps matters: with no backup folders the answer is an empty string, not
    // an error.
    expect(await at("imessagewin")).toBe("");
    for (const root of [backups, storeBackups]) mkdirSync(join(root, "phone"), { recursive: true });
    // Both roots now hold a phone folder, but neither has a Manifest.db, so neither counts as a
    // backup location.
    expect(await at("imessagewin")).toBe("");
    // Its mere presence is enough, even without content, and it makes the second root win over the
    // first.
    writeFileSync(join(storeBackups, "phone/Manifest.db"), "");
    expect(await at("imessagewin")).toBe(storeBackups);
  });
});

// 1536 / 1024 is 1.5, hence "1.50 KB". TB is the largest unit, so 1024 to the fifth stays at
// 1024.00 TB. A negative size or a text gives "0 B", without decimals.
it.each([
  [0, "0.00 B"],
  [1023, "1023.00 B"],
  [1536, "1.50 KB"],
  [1024 ** 5, "1024.00 TB"],
  [-1, "0 B"],
  ["12", "0 B"],
])("writes the size %j as %s", (size, text) => {
  // The cast lets the text "12" through to the formatter, to check what happens at run time.
  expect(formatFileSize(size as number)).toBe(text);
});

it("reads a folder tree that links back to itself", () => {
  const tree = join(folder, "tree");
  mkdirSync(tree);
  // Leads back to its own parent, so a reader that followed it blindly would never reach an end.
  symlinkSync(tree, join(tree, "loop"));
  // The link is listed as a folder, but without children, which is where the descent stops.
  expect(readDirectoryTree(tree).children).toMatchObject([{ name: "loop", isDirectory: true, children: [] }]);
});
