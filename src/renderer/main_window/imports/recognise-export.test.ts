import { expect, it } from "vitest";
import type { PathNode } from "../../../../shared/channels/filesystem.ts";
import { cleanPath, nameOfSource, recogniseExport } from "./recognise-export.ts";

const node = (name: string, children?: PathNode[]): PathNode => ({
  ...{ name, path: `/${name}`, size: 10, createdAt: new Date(0), updatedAt: new Date(0) },
  isDirectory: children !== undefined,
  ...(children && { children }),
});

const importer = {
  ...{ name: "Chats", supportedTypes: ["json"], supportsDirectory: "both" as const },
  guide: { steps: [], brings: "" },
};
const mainFile = { name: "chats.json", pattern: /^chats\.json$/, holds: "Chats" };
const withMainFile = { ...importer, guide: { ...importer.guide, mainFile } };
const ofFiles = { ...importer, supportsDirectory: false as const, supportsMultipleFiles: true };
const unpacked = node("export", [node("chats.json"), node("files", [node("a.png")])]);
const newer = node("newer", [{ ...node("chats.json"), updatedAt: new Date(1) }]);

it.each([
  ["an unpacked export", unpacked, ["/export"]],
  ["a single file", node("CHATS.JSON"), ["/CHATS.JSON"]],
  ["the folder around an export", node("Downloads", [node("a.zip"), unpacked]), ["/export"]],
  ["the folder around several", node("Downloads", [unpacked, newer]), ["/newer", "/export"]],
  ["several that were chosen together", [unpacked, node("a.zip"), newer], ["/newer", "/export"]],
])("finds the export in %s", (_what, chosen, paths) => {
  const { exports, obstacle } = recogniseExport([chosen].flat(), withMainFile);
  expect([exports.map(({ path }) => path), obstacle]).toEqual([paths, undefined]);
});

it.each([
  ["a packed file", node("export.zip"), /Unpack it/],
  ["a folder with a packed export", node("Downloads", [node("export.zip")]), /still packed/],
  ["a file of another kind", node("letter.pdf"), /\.json/],
  ["an empty folder", node("Music", []), /empty/],
  ["a folder without an export", node("Music", [node("a.mp3")]), /no chats\.json/],
])("says why %s is none", (_what, chosen, obstacle) => {
  expect(recogniseExport([chosen], withMainFile)).toEqual({
    exports: [],
    obstacle: expect.stringMatching(obstacle),
  });
});

it.each([
  ["the files in a folder, where only files can be imported", false, unpacked, ["/chats.json"], undefined],
  ["no file, where only folders can be", true, node("chats.json"), [], /folder/],
] as const)("finds %s", (_what, supportsDirectory, chosen, paths, obstacle) => {
  const found = recogniseExport([chosen], { ...withMainFile, supportsDirectory });
  expect(found.exports.map(({ path }) => path)).toEqual(paths);
  expect(found.obstacle).toEqual(obstacle && expect.stringMatching(obstacle));
});

it("offers one by one what a folder holds when each main file is an export of its own", () => {
  const guide = { ...importer.guide, mainFile: { ...mainFile, pattern: /\.json$/, isWhole: true } };
  const pathsIn = (folder: PathNode) =>
    recogniseExport([folder], { ...importer, guide }).exports.map(({ path }) => path);
  expect(pathsIn(node("Mail", [node("a.json"), node("b.json")]))).toEqual(["/a.json", "/b.json"]);
  expect(pathsIn(node("Mail", [node("a.json"), node("contents")]))).toEqual(["/Mail"]);
});

it("sums up what an export holds, and looks for it at any depth without a main file", () => {
  const unnamed = [node("file-1.dat"), { ...node("file-2.dat"), path: "/notes/audio/file-2.dat" }];
  const notes = node("notes", [node("2024", [node("a.json"), node("b.PNG")]), node("c.m4a"), ...unnamed]);
  const [found] = recogniseExport([notes], importer).exports;
  expect(found).toMatchObject({
    ...{ path: "/notes", isCertain: false },
    contents: { fileCount: 5, totalBytes: 50, pictureCount: 2, recordingCount: 2, documentCount: 0 },
  });
});

it("joins files where the importer takes several, and says what it leaves out", () => {
  const letters = [node("a.pdf"), node("b.PDF"), node("c.txt")];
  const importerOfFiles = {
    ...{ ...importer, supportedTypes: ["pdf"], supportsMultipleFiles: true },
    supportsDirectory: false,
  };
  for (const chosen of [letters, [node("letters", letters.slice(0, 2)), letters[2]!]]) {
    const { exports } = recogniseExport(chosen, importerOfFiles);
    expect(exports).toMatchObject([
      { files: letters.slice(0, 2), leftOut: ["c.txt"], contents: { fileCount: 2 } },
    ]);
  }
  const { exports } = recogniseExport(letters, { ...importerOfFiles, supportsMultipleFiles: false });
  expect(exports.map(({ files }) => files)).toEqual([undefined, undefined]);
});

it.each([
  ["a folder of notes", node("Diary", [node("a.json")]), importer, "Diary"],
  ["a folder of documents", node("Letters", [node("a.json"), node("b.json")]), ofFiles, "Letters"],
  ["a single note", node("a.json"), importer, "Chats"],
  ["an export", unpacked, withMainFile, "Chats"],
])("names %s as its owner would", (_what, chosen, wanted, name) => {
  expect(nameOfSource(recogniseExport([chosen], wanted).exports[0], wanted)).toBe(name);
});

it.each([
  [' "/home/a b" ', "/home/a b"],
  ["file:///home/a%20b", "/home/a b"],
  ["file:///C:/Exports", "C:/Exports"],
  ["file:///100%", "file:///100%"],
])("takes the path out of %s", (pasted, path) => expect(cleanPath(pasted)).toBe(path));

it("knows the folder of a program that is in use by the folder of its logs, however large that is", () => {
  const logs = { name: "folder “logs”", pattern: /^logs$/, holds: "Logs", folderOf: /\.jsonl$/ };
  const live = {
    ...importer,
    supportedTypes: [],
    supportsDirectory: true,
    guide: { ...importer.guide, mainFile: logs },
  };
  const inHome = (...children: PathNode[]) => recogniseExport([node("home", children)], live).exports.length;
  const clutter = Array.from({ length: 10_000 }, (_, index) => node(`${index}.tmp`));
  expect(inHome(node("logs", [node("May", [node("a.jsonl")])]))).toBe(1);
  expect(inHome(node("logs", [node("a.txt")]))).toBe(0);
  expect(inHome(node("logs", []), ...clutter)).toBe(1);
});
