import { expect, it } from "vitest";
import type { PathNode } from "../../../../../shared/channels/filesystem.ts";
import { tellRefusal } from "../../../../../shared/imports/refusal.ts";
import type { ExportNode } from "./export-node.ts";
import { type Proof, ROAM_JSON } from "./identify.ts";
import { recogniseExport } from "./recognise-export.ts";

const node = (name: string, children?: PathNode[]): PathNode => ({
  name,
  path: `/${name}`,
  size: 10,
  createdAt: new Date(0),
  updatedAt: new Date(0),
  isDirectory: children !== undefined,
  ...(children && { children }),
});

const importer = {
  id: "chats",
  name: "Chats",
  supportedTypes: ["json"],
  supportsDirectory: "both" as const,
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
  ["a file packed in another way", node("export.rar"), /Unpack it/],
  ["a folder with such a file", node("Downloads", [node("export.7z")]), /Unpack it/],
  ["an archive in an archive", { ...node("a.zip", [node("b.zip")]), isArchive: true }, /Unpack it/],
  ["a file of another kind", node("letter.pdf"), /\.json/],
  ["an empty folder", node("Music", []), /empty/],
  ["a folder without an export", node("Music", [node("a.mp3")]), /no chats\.json/],
])("says why %s is none", (_what, chosen, obstacle) => {
  const found = recogniseExport([chosen], withMainFile);
  expect(found.exports).toEqual([]);
  expect(tellRefusal(found.obstacle!)).toMatch(obstacle);
});

it.each([
  ["the files in a folder, where only files can be imported", false, unpacked, ["/chats.json"], undefined],
  ["no file, where only folders can be", true, node("chats.json"), [], "/"],
] as const)("finds %s", (_what, supportsDirectory, chosen, paths, obstacle) => {
  const found = recogniseExport([chosen], { ...withMainFile, supportsDirectory });
  expect(found.exports.map(({ path }) => path)).toEqual(paths);
  expect(found.obstacle?.nextStep).toEqual(obstacle && { type: "take-folder", path: obstacle });
});

it("offers one by one what a folder holds when each main file is an export of its own", () => {
  const guide = { ...importer.guide, mainFile: { ...mainFile, pattern: /\.json$/, isWhole: true } };
  const pathsIn = (folder: PathNode) =>
    recogniseExport([folder], { ...importer, guide }).exports.map(({ path }) => path);
  expect(pathsIn(node("Mail", [node("a.json"), node("b.json")]))).toEqual(["/a.json", "/b.json"]);
  expect(pathsIn(node("Mail", [node("a.json"), node("contents")]))).toEqual(["/Mail"]);
  const older = node("Older", [{ ...node("b.json"), path: "/Older/b.json" }]);
  expect(pathsIn(node("Mail", [node("a.json"), older]))).toEqual(["/a.json", "/Older"]);
});

it("sums up what an export holds, and looks for it at any depth without a main file", () => {
  const unnamed = [node("file-1.dat"), { ...node("file-2.dat"), path: "/notes/audio/file-2.dat" }];
  const notes = node("notes", [node("2024", [node("a.json"), node("b.PNG")]), node("c.m4a"), ...unnamed]);
  const [found] = recogniseExport([notes], importer).exports;
  expect(found).toMatchObject({
    path: "/notes",
    isCertain: false,
    contents: { fileCount: 5, totalBytes: 50, pictureCount: 2, recordingCount: 2, documentCount: 0 },
  });
});

it("joins files where the importer takes several, and says what it leaves out", () => {
  const letters = [node("a.pdf"), node("b.PDF"), node("c.txt")];
  const importerOfFiles = {
    ...importer,
    supportedTypes: ["pdf"],
    supportsMultipleFiles: true,
    supportsDirectory: false,
  };
  for (const chosen of [letters, [node("letters", letters.slice(0, 2)), letters[2]!]]) {
    const { exports } = recogniseExport(chosen, importerOfFiles);
    expect(exports).toMatchObject([
      { files: letters.slice(0, 2), refused: [{ reason: "“c.txt” stays out." }], contents: { fileCount: 2 } },
    ]);
  }
  const { exports } = recogniseExport(letters, { ...importerOfFiles, supportsMultipleFiles: false });
  expect(exports.map(({ files }) => files)).toEqual([undefined, undefined]);
});

it("knows the folder of a program that is in use by the folder of its logs, however large that is", () => {
  const logs = { name: "folder “logs”", pattern: /^logs$/, holds: "Logs", folderOf: /\.jsonl$/ };
  const live = {
    ...importer,
    supportedTypes: [],
    supportsDirectory: true,
    guide: { ...importer.guide, mainFile: logs },
  };
  const find = (home: ExportNode) => recogniseExport([home], live).exports.length;
  const inHome = (...children: PathNode[]) => find(node("home", children));
  expect(inHome(node("logs", [node("May", [node("a.jsonl")])]))).toBe(1);
  expect(inHome(node("logs", [node("a.txt")]))).toBe(0);
  expect(find({ ...node("home", [node("logs", [])]), isPart: true })).toBe(1);
});

it("takes an archive as the folder that it holds, and what can only be imported alone one by one", () => {
  const packed = (...children: PathNode[]) => ({ ...node("a.zip", children), isArchive: true });
  const find = (archive: PathNode, wanted: Parameters<typeof recogniseExport>[1]) =>
    recogniseExport([archive], wanted).exports.map(({ path, isDirectory, isPacked }) => [
      path,
      isDirectory,
      isPacked,
    ]);
  const whole = [["/a.zip", false, true]];
  const chats = { ...node("chats.json"), path: "/export/chats.json" };
  expect(find(packed(node("export", [chats])), withMainFile)).toEqual(whole);
  // By its name, the import wouldn't know which of both is meant.
  const findings = { proofs: new Map([["/other/chats.json", { kind: "others" }]]) };
  const others = { ...node("chats.json"), path: "/other/chats.json" };
  const both = packed(node("export", [chats]), node("other", [others]));
  expect(recogniseExport([both], withMainFile, findings).exports).toMatchObject([{ path: "/export" }]);
  expect(find(packed(node("a.json"), node("b.json")), ofFiles)).toEqual(whole);
  expect(find(packed(node("a.json"), node("b.json")), { ...ofFiles, supportsMultipleFiles: false })).toEqual([
    ["/a.json", false, true],
    ["/b.json", false, true],
  ]);
  const inUse = { ...withMainFile, guide: { ...importer.guide, mainFile: { ...mainFile, isInUse: true } } };
  expect(recogniseExport([packed(node("chats.json"))], inUse).obstacle).toMatchObject({
    nextStep: { text: "Choose it where it lies." },
  });
});

it("believes the content of a file more than its name", () => {
  const chosen = node("chats.json");
  const recognise = (proof: Proof) =>
    recogniseExport([chosen], withMainFile, { proofs: new Map([[chosen.path, proof]]) });
  expect(recognise({ kind: "chats" }).exports).toMatchObject([{ isCertain: true, isProven: true }]);
  expect(recognise({ kind: "claude" })).toEqual({
    exports: [],
    obstacle: {
      reason: "This comes from Claude.",
      nextStep: { type: "take-kind", kind: "claude", paths: ["/chats.json"] },
    },
  });
  expect(recognise({ kind: null }).obstacle?.reason).toMatch(/no export of Chats/);
  expect(recognise({ refusal: ROAM_JSON }).obstacle).toBe(ROAM_JSON);
});
