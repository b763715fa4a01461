/*
 * Pins down how bookmark files become trees of named nodes, from raw text to the final source
 * UIDs. Small builders make links and folders as plain JSON values, and `parse` sends them through
 * the real parser as text, so every tree has already had UIDs given to it once. The last test
 * names two parsed files together and relies on the second naming replacing the first.
 */
import { expect, it } from "vitest";
import { chromeTimeToDate } from "./chrome-time-to-date.ts";
import type { ChromiumBookmarkNode } from "./chromium-bookmark-tree.ts";
import { parseChromiumBookmarkFile } from "./parse-chromium-bookmark-file.ts";
import { assignSourceUids } from "./source-uids.ts";

const GUID = "f093c08d-eb0a-48d6-9bb6-665fa711432d";
const link = (name: string, more: object = {}) => ({
  type: "url",
  name,
  url: `https://${name}.example/`,
  ...more,
});
const folder = (name: string, children: unknown[]) => ({ type: "folder", name, children });

const parse = (roots: unknown, sourceFile: "Bookmarks" | "AccountBookmarks" = "Bookmarks") =>
  parseChromiumBookmarkFile(sourceFile, JSON.stringify({ version: 1, roots }));
/**
 * Wraps the entries in a nameless bar root, so paths in the diagnostics start with "Bookmarks
 * bar".
 */
const parseBar = (children: unknown[]) => {
  const { roots, diagnostics } = parse({ bookmark_bar: { children } });
  return { nodes: roots[0]!.children, diagnostics };
};

// Times are microseconds since 1601: 13300000000 s less the 11644473600 s up to 1970 leaves
// 1655526400 s. Parts of a millisecond are cut towards zero, so one microsecond before 1970 still
// reads as 1970, where rounding down would give 1969.
it.each([
  ["13300000000000000", "2022-06-18T04:26:40.000Z"],
  [13300000000000000, "2022-06-18T04:26:40.000Z"],
  ["13300000000000999", "2022-06-18T04:26:40.000Z"],
  ["11644473599999999", "1970-01-01T00:00:00.000Z"],
  ["0", undefined],
  [0, undefined],
  ["", undefined],
  ["13300000000000000.5", undefined],
  ["yesterday", undefined],
  ["9".repeat(400), undefined],
  [null, undefined],
])("reads the browser's time %s", (value, time) => {
  expect(chromeTimeToDate(value)?.toISOString()).toBe(time);
});

it.each([
  ['{"roots": {"bookmark_bar"', "MALFORMED_JSON"],
  ["[]", "INVALID_BOOKMARK_DOCUMENT"],
  ['{"roots": []}', "MISSING_ROOTS"],
])("tells why %s holds no bookmarks", (text, code) => {
  const { roots, diagnostics } = parseChromiumBookmarkFile("Bookmarks", text);
  expect([roots, diagnostics.map((each) => each.code)]).toEqual([[], [code]]);
});

it("keeps the order of the browser, and names what has no name", () => {
  // `synced` is no object, yet it still yields an empty root.
  const { roots } = parse({ trash: {}, synced: "1", other: { name: "Elsewhere" }, bookmark_bar: {} });
  expect(roots.map(({ title, position }) => [title, position])).toEqual([
    ["Bookmarks bar", 0],
    ["Elsewhere", 1],
    ["Mobile bookmarks", 2],
    ["trash", 3],
  ]);
});

it("leaves out only what it doesn't know", () => {
  // The bare 7 is dropped without a word, the note with a diagnostic. Both use up a position, so
  // "In" stands at 2. The type with a `toString` of 1 would throw if it were put into the message
  // as text.
  const { nodes, diagnostics } = parseBar([
    7,
    { type: "note" },
    folder("In", [{ type: { toString: 1 } }]),
    link("a"),
  ]);
  expect(nodes.map(({ title, position }) => [title, position])).toEqual([
    ["In", 2],
    ["a", 3],
  ]);
  expect(diagnostics).toMatchObject([
    { message: "Unsupported Chromium bookmark node type: note", nodePath: "Bookmarks bar" },
    { code: "UNKNOWN_NODE_TYPE", nodePath: "Bookmarks bar/In" },
  ]);
});

it("gives each node a name of its own that stays", () => {
  const children = [
    link("a", { guid: GUID.toUpperCase() }),
    link("b"),
    link("b"),
    link("c", { guid: "broken" }),
    folder("Same", [link("d")]),
    folder("Same", [link("d")]),
  ];
  const listUids = (nodes: readonly ChromiumBookmarkNode[]): string[] =>
    nodes.flatMap((node) => [node.sourceUid, ...(node.kind === "folder" ? listUids(node.children) : [])]);
  const { nodes } = parseBar(children);
  const uids = listUids(nodes);
  expect(uids[0]).toBe(`chromium-bookmarks:Bookmarks:guid:${GUID}`);
  // A fixed hash, so any change to the hashed keys or their order shows here.
  expect(uids[1]).toBe("chromium-bookmarks:Bookmarks:fallback:0e053b8cadb7ff840ced49d95550b87b");
  // Six entries and the two links inside the folders make eight. The two "d" links differ only by
  // their repetition.
  expect(new Set(uids).size).toBe(8);
  expect(nodes.map(({ uidStrategy }) => uidStrategy).slice(0, 4)).toEqual([
    "valid-guid",
    "missing-guid-fallback",
    "missing-guid-fallback",
    "invalid-guid-fallback",
  ]);
  // A new first entry shifts every position but may not change an existing UID.
  expect(listUids(parseBar([link("new"), ...children]).nodes).slice(1)).toEqual(uids);
});

it("goes by no GUID that two files share", () => {
  // Only the first "f" is replaced, which gives the child a valid GUID other than its parent's.
  const roots = { other: { guid: GUID, children: [link("a", { guid: GUID.replace("f", "e") })] } };
  const files = [parse(roots), parse(roots, "AccountBookmarks")];
  expect(files[0]!.roots[0]).toMatchObject({ uidStrategy: "valid-guid", children: [{ diagnostics: [] }] });
  assignSourceUids(files);
  for (const {
    sourceFile,
    roots: [root],
  } of files) {
    expect(root).toMatchObject({
      sourceUid: `chromium-bookmarks:${sourceFile}:root:other`,
      uidStrategy: "missing-guid-fallback",
      diagnostics: [],
      children: [{ diagnostics: [{ message: "Source UID used duplicate-guid-fallback." }] }],
    });
  }
});
