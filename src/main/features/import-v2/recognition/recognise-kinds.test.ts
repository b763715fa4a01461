import { expect, it } from "vitest";
import type { PathNode } from "../../../../../shared/channels/filesystem.ts";
import type { Wanted } from "./recognise-export.ts";
import { explainRefusal, recogniseKinds } from "./recognise-kinds.ts";

const node = (name: string, children?: PathNode[]): PathNode => ({
  name,
  path: `/${name}`,
  size: 10,
  createdAt: new Date(0),
  updatedAt: new Date(0),
  isDirectory: children !== undefined,
  ...(children && { children }),
});

const importer = (id: string, supportedTypes: string[], mainFile?: string, neighbours?: RegExp): Wanted => ({
  id,
  name: id,
  supportedTypes,
  supportsDirectory: "both",
  guide: {
    brings: "",
    steps: [],
    ...(mainFile && {
      mainFile: { name: mainFile, pattern: new RegExp(`^${mainFile}$`), holds: "", neighbours: neighbours! },
    }),
  },
});

const IMPORTERS = [
  importer("chats", ["json"], "chats.json", /^user\.json$/),
  importer("talks", ["json"], "chats.json", /^people\.json$/),
  importer("posts", ["json"], "posts.json"),
  importer("notes", ["md"]),
  importer("documents", ["md", "txt"]),
  importer("files", []),
  { ...importer("dates", ["ics"]), supportsDirectory: false as const, supportsMultipleFiles: true },
  { ...importer("speeches", ["srt"]), supportsDirectory: true as const },
  { ...importer("letters", ["json"], "letters.json"), supportsDirectory: true as const },
  { ...importer("replies", ["json"], "posts.json"), supportsDirectory: true as const },
];

it.each([
  ["an export with its main file", node("export", [node("letters.json"), node("read.md")]), ["letters"]],
  ["a main file of two services", node("export", [node("chats.json")]), ["chats", "talks"]],
  ["the same beside a file of one", node("export", [node("chats.json"), node("people.json")]), ["talks"]],
  ["the main file of an export that is a folder, without that folder", node("letters.json"), ["letters"]],
  ["the main file of two services, one of which exports folders", node("posts.json"), ["posts", "replies"]],
  ["a file of a kind that several read", node("a.md"), ["notes", "documents"]],
  ["a file that only the importer of all files reads", node("a.mp3"), ["files"]],
  ["a folder of such files", node("read", [node("a.md"), node("b.md")]), ["notes", "documents"]],
  [
    "a calendar among photos",
    node("trip", [node("a.ics"), node("b.png"), node("c.png")]),
    ["dates", "files"],
  ],
  ["a calendar beside its guide", node("club", [node("a.ics"), node("b.ics"), node("read.png")]), ["dates"]],
  ["a folder of texts that may be spoken", node("texts", [node("a.srt")]), ["speeches", "files"]],
])("finds the likely importers for %s", (_what, dropped, ids) => {
  expect(recogniseKinds(dropped, IMPORTERS).likely.map(({ id }) => id)).toEqual(ids);
});

it("takes a mere resemblance when nothing else fits, and nothing at all for what nobody reads", () => {
  const [chats, , posts] = IMPORTERS as [Wanted, Wanted, Wanted];
  expect(recogniseKinds(node("renamed.json"), [chats, posts])).toEqual({
    likely: [chats, posts],
    possible: [chats, posts],
    isGuess: true,
    isCertain: false,
  });
  expect(recogniseKinds(node("song.mp3"), [chats, posts]).possible).toEqual([]);
});

it.each([
  [node("export.RAR"), /Unpack it/],
  [node("Music", []), /empty/],
  [node("a.mp3"), /nothing in “a.mp3”/],
])("says why nothing can be done with %j", (dropped, reason) => {
  expect(explainRefusal(dropped)).toMatch(reason);
});
