import { expect, it } from "vitest";
import type { PathNode } from "../../../../../shared/channels/filesystem.ts";
import type { Wanted } from "./own-files.ts";
import { recogniseKinds } from "./recognise-kinds.ts";

const file = (name: string): PathNode => ({
  name,
  path: `/${name}`,
  size: 10,
  createdAt: new Date(0),
  updatedAt: new Date(0),
  isDirectory: false,
});

const importer = (id: string, supportedTypes: string[], mainFile?: string): Wanted => ({
  id,
  name: id,
  supportedTypes,
  supportsDirectory: "both",
  guide: {
    brings: "",
    steps: [],
    ...(mainFile && { mainFile: { name: mainFile, pattern: new RegExp(`^${mainFile}$`), holds: "" } }),
  },
});

const IMPORTERS = [
  importer("chats", ["json"], "chats.json"),
  importer("talks", ["json"], "chats.json"),
  importer("posts", ["json"], "posts.json"),
  importer("notes", ["md"]),
  importer("documents", ["md", "txt"]),
  { ...importer("letters", ["json"], "letters.json"), supportsDirectory: true as const },
  { ...importer("replies", ["json"], "posts.json"), supportsDirectory: true as const },
];

it.each([
  ["a main file of two services", "chats.json", ["chats", "talks"]],
  ["the main file of an export that is a folder, without that folder", "letters.json", ["letters"]],
  ["the main file of two services, one of which exports folders", "posts.json", ["posts", "replies"]],
  ["a file of a kind that several read", "a.md", ["notes", "documents"]],
])("finds the likely importers for %s", (_what, name, ids) => {
  expect(recogniseKinds(file(name), IMPORTERS).likely.map(({ id }) => id)).toEqual(ids);
});

it("takes a mere resemblance when nothing else fits, and nothing at all for what nobody reads", () => {
  const [chats, , posts] = IMPORTERS as [Wanted, Wanted, Wanted];
  expect(recogniseKinds(file("renamed.json"), [chats, posts])).toEqual({
    likely: [chats, posts],
    possible: [chats, posts],
    isGuess: true,
  });
  expect(recogniseKinds(file("song.mp3"), [chats, posts]).possible).toEqual([]);
});
