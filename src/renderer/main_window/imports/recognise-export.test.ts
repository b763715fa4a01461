import { expect, it } from "vitest";
import type { PathNode } from "../../../../shared/channels/filesystem.ts";
import { cleanPath, recogniseExport } from "./recognise-export.ts";

const node = (name: string, children?: PathNode[]): PathNode => ({
  ...{ name, path: `/${name}`, size: 10, createdAt: new Date(0), updatedAt: new Date(0) },
  isDirectory: children !== undefined,
  ...(children && { children }),
});

const importer = { name: "Chats", supportedTypes: ["json"], supportsDirectory: true };
const guide = { howToGet: "", brings: "" };
const withMainFile = { ...guide, mainFile: { name: "chats.json", pattern: /^chats\.json$/ } };
const unpacked = node("export", [node("chats.json"), node("files", [node("a.png")])]);

it.each([
  ["an unpacked export", unpacked, undefined],
  ["a single file", node("CHATS.JSON"), undefined],
  ["a packed file", node("export.zip"), /Unpack it/],
  ["a folder with a packed export", node("Downloads", [node("export.zip")]), /still packed/],
  ["a file of another kind", node("letter.pdf"), /\.json/],
  ["a folder without an export", node("Music", [node("a.mp3")]), /no chats\.json/],
  ["the folder around an export", node("Downloads", [node("a.zip"), unpacked]), /“export” inside/],
])("tells %s", (_what, chosen, doubt) => {
  const found = recogniseExport(chosen, importer, withMainFile);
  expect(found.doubt ?? "").toMatch(doubt ?? /^$/);
  if (chosen.children?.includes(unpacked)) expect(found.better?.path).toBe("/export");
});

it("counts what an import would read, and looks for it at any depth without a main file", () => {
  const notes = node("notes", [node("2024", [node("a.json"), node("b.json")]), node("c.txt")]);
  expect(recogniseExport(notes, importer, guide)).toEqual({ isCertain: false, fileCount: 3, totalBytes: 30 });
});

it.each([
  [' "/home/a b" ', "/home/a b"],
  ["file:///home/a%20b", "/home/a b"],
  ["file:///C:/Exports", "C:/Exports"],
  ["file:///100%", "file:///100%"],
])("takes the path out of %s", (pasted, path) => expect(cleanPath(pasted)).toBe(path));
