/*
 * Checks how FileSystemAPI lists, pages, searches and compares folders, using real temporary
 * files. Each case describes its files as a map from path to content, in which the first segment
 * names a vault or the app folder, and then asks as a user with rights to two vaults.
 * takeActions() returns the actions published since it was last called, so some cases call it once
 * beforehand to start from nothing.
 */
import { symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { userContext } from "../../database/testing/test-contexts.ts";
import type { FileSystemItem } from "../paths/file-system-item.ts";
import { FileSystemAPI } from "./file-system-api.ts";
import { tempFileSystem } from "./testing/temp-file-system.ts";

/**
 * The user has rights to vault-1 and vault-2 only, so a path in vault-3 serves to provoke a
 * refusal.
 */
function userFiles(content: Parameters<typeof tempFileSystem>[0]) {
  const fileSystem = tempFileSystem(content);
  return {
    ...fileSystem,
    files: new FileSystemAPI(userContext("vault-1", "vault-2"), fileSystem.infrastructure),
  };
}

const placesOf = (items: readonly FileSystemItem[]) =>
  items.map(({ pathSegments }) => pathSegments.join("/"));

describe("listing", () => {
  it("tells all that is known of each entry", async () => {
    const { files, events, takeActions } = userFiles({ "vault-1/plan.md": "€", "vault-1/docs/a.md": "" });
    const items = await files.listDirectoryDetailed("vault://vault-1", {
      sortBy: "type",
      includeChildCount: true,
    });
    // Sorting by type puts the folder first. The size of plan.md is 3 because "€" takes three
    // bytes in UTF-8.
    expect(items).toMatchObject([
      { path: "vault://vault-1/docs", type: "directory", childCount: 1, hasChildren: true },
      { path: "vault://vault-1/plan.md", type: "file", size: 3, mimeType: "text/markdown", mode: 0o644 },
    ]);
    // Each of the two entries is looked at once, yet the listing as a whole is told as a single
    // action.
    const looks = events.filter(({ type }) => type === "filesystem:stat");
    expect(looks.map(({ data }) => data)).toMatchObject([{ success: true }, { success: true }]);
    expect(takeActions()).toMatchObject([{ operation: "listDetailed", count: 2, filtered: 0 }]);
  });

  // Without options hidden entries are included; with options they are left out unless asked for.
  // A limit of 0 means no limit, names are sorted regardless of case, and the extension filter
  // matches "B.MD" too but lets folders through.
  it.each([
    [undefined, [".hidden", "B.MD", "a.md", "c.txt", "docs"]],
    [{ sortBy: "name-asc", limit: 0 }, ["a.md", "B.MD", "c.txt", "docs"]],
    [{ sortBy: "name-desc", limit: 2 }, ["docs", "c.txt"]],
    [{ sortBy: "size-desc", extensions: [".md"], includeHidden: true }, ["docs", "a.md", "B.MD"]],
  ] as const)("with options %j", async (options, names) => {
    const { files } = userFiles({
      "vault-1/.hidden": "",
      "vault-1/B.MD": "b",
      "vault-1/a.md": "aa",
      "vault-1/c.txt": "ccc",
      "vault-1/docs/d.md": "",
    });
    const items = await files.listDirectoryDetailed("vault://vault-1/", options);
    // Without options no order is promised, so the names are sorted before comparing.
    expect(options ? placesOf(items) : placesOf(items).sort()).toEqual(names);
  });
});

it("a tree is listed depth first, as deep as asked and never in a circle", async () => {
  const { files, folder, takeActions } = userFiles({
    "vault-1/docs/deep/a.md": "",
    "vault-1/.git/config": "",
    "vault-1/z.md": "",
  });
  // The link leads back to the vault's root. Following it would never end, so "up" is expected as
  // an entry with nothing below it.
  symlinkSync(join(folder, "vault-1"), join(folder, "vault-1/docs/deep/up"));
  const all = placesOf(
    await files.listDirectoryRecursiveDetailed("vault://vault-1", { includeHidden: true }),
  );
  expect(all.toSorted()).toEqual([
    ".git",
    ".git/config",
    "docs",
    "docs/deep",
    "docs/deep/a.md",
    "docs/deep/up",
    "z.md",
  ]);
  // The content of a folder comes right after the folder, before its siblings.
  expect(all.indexOf("docs/deep")).toBe(all.indexOf("docs") + 1);
  expect(await files.listDirectoryRecursive("vault://vault-1/docs")).toContain(
    "vault://vault-1/docs/deep/a.md",
  );

  takeActions();
  const shallow = await files.listDirectoryRecursiveDetailed("vault://vault-1", { maxDepth: 2, limit: 1 });
  expect(shallow).toHaveLength(1);
  // The limit cuts the result, not the walk: "docs", "docs/deep" and "z.md" lie within two levels
  // and are scanned, though one item is returned. The hidden ".git" isn't counted.
  expect(takeActions()).toMatchObject([{ operation: "listRecursiveDetailed", count: 1, totalScanned: 3 }]);
  expect(await files.listDirectoryRecursiveDetailed("vault://vault-1", { maxDepth: 0 })).toEqual([]);
  // The only entry of "docs" is "deep", so its children are the ones compared.
  const [top] = await files.getDirectoryTree("vault://vault-1/docs");
  expect(top?.children.map(({ item }) => item.name).sort()).toEqual(["a.md", "up"]);
});

it("a folder is read page by page", async () => {
  // Padded to two digits so that sorting by name is sorting by number: "02" comes before "10", as
  // "2" would not.
  const numbers = Array.from({ length: 25 }, (_, index) => String(index).padStart(2, "0"));
  const { files, takeActions } = userFiles({
    ...Object.fromEntries(numbers.map((number) => [`vault-1/${number}`, "ab"])),
    "vault-2/none/.hidden": "",
  });
  const read: string[] = [];
  let cursor: string | undefined;
  do {
    const options = { sortBy: "name-asc", limit: 10, cursor } as const;
    const page = await files.listDirectoryPaginated("vault://vault-1", options);
    // totalCount tells the items of this page, not the 25 of the folder.
    expect(page).toMatchObject({ uriRoot: "vault://vault-1", totalCount: page.items.length });
    read.push(...page.items.map(({ name }) => name));
    expect(page.hasMore).toBe(page.nextCursor !== undefined);
    cursor = page.nextCursor;
  } while (cursor);
  // Three pages of 10, 10 and 5 together give each name once and in order, so no entry is lost or
  // repeated between pages.
  expect(read).toEqual(numbers);
  expect(takeActions().at(-1)).toMatchObject({
    operation: "listPaginated",
    page: 3,
    count: 5,
    hasMore: false,
  });
  // The only file is hidden and therefore left out, which leaves an empty page without a cursor.
  expect(await files.listDirectoryPaginated("vault://vault-2/none", { limit: 10 })).toEqual({
    uriRoot: "vault://vault-2/none",
    items: [],
    totalCount: 0,
    totalSize: 0,
    hasMore: false,
  });
});

// A query without a type is taken as a glob. A glob has to match the whole name, and so does each
// of its alternatives: "a|plan*" finds neither the long name of a's nor "my-plan.md". A regex may
// match a part, and fuzzy finds the word anywhere; case doesn't matter in any of them.
it.each([
  ["plan*", undefined, ["Plan-2024.md"]],
  ["a|plan*", "glob", ["Plan-2024.md"]],
  ["^plan|^notes", "regex", ["Notes.txt", "Plan-2024.md"]],
  ["PLAN", "fuzzy", ["Plan-2024.md", "my-plan.md"]],
  // Trying every way to split the name would take years.
  ["^(a+)+$", "regex", []],
] as const)("a search for %s by %s finds %j", async (query, matchType, names) => {
  // The hundred a's end in "!", so the last pattern fails only at the very end, after which plain
  // backtracking would try every grouping of the a's.
  const { files } = userFiles({
    "vault-1/Plan-2024.md": "",
    "vault-1/docs/my-plan.md": "",
    "vault-1/docs/Notes.txt": "",
    [`vault-1/${"a".repeat(100)}!`]: "",
  });
  const found = await files.searchDetailed("vault://vault-1", query, { matchType });
  expect(found.map(({ name }) => name).sort()).toEqual(names);
});

it("several files are looked at together, missing ones left out", async () => {
  const { files, takeActions } = userFiles({ "vault-1/a.md": "", "app/config/b.json": "" });
  const paths = ["app://config/b.json", "vault://vault-1/./a.md", "vault://vault-1/missing"];
  const items = await files.getMultipleDetailed(paths);
  // The keys are normalised paths, so "./a.md" appears as "a.md", and the missing file is dropped
  // without an error.
  expect([...items.keys()]).toEqual(["app://config/b.json", "vault://vault-1/a.md"]);
  // The item's own path is put together from its root and segments, which gives it one slash more
  // than its key.
  expect(items.get("app://config/b.json")).toMatchObject({ uriRoot: "app://", path: "app:///config/b.json" });
  expect(takeActions()).toMatchObject([{ operation: "getMultiple", path: "", requested: 3, found: 2 }]);
  // A single path without permission fails the whole call, unlike a missing one.
  await expect(files.getMultipleDetailed([...paths, "vault://vault-3/a.md"])).rejects.toMatchObject({
    code: "PERMISSION_DENIED",
  });
});

it("two folders are compared wherever they lie", async () => {
  const { files, folder, takeActions } = userFiles({
    "vault-1/old/same.md": "a",
    "vault-1/old/touched.md": "a",
    "vault-1/old/grown.md": "a",
    "vault-1/old/gone.md": "a",
    "vault-1/new/same.md": "b",
    "vault-1/new/touched.md": "a",
    "vault-1/new/grown.md": "ab",
    "vault-1/new/added.md": "a",
  });
  // Sets these files to one second after the start of 1970. "new/touched.md" keeps its fresh time,
  // so it differs from its counterpart in time alone, and "grown.md" in size alone.
  for (const file of ["old/same.md", "old/touched.md", "old/grown.md", "new/same.md", "new/grown.md"]) {
    utimesSync(join(folder, "vault-1", file), 1, 1);
  }
  const difference = await files.compareDirectories("vault://vault-1/old", "vault://vault-1/new");
  expect(placesOf(difference.added)).toEqual(["new/added.md"]);
  expect(placesOf(difference.removed)).toEqual(["old/gone.md"]);
  // Changed files are reported as they are in the second folder.
  expect(placesOf(difference.modified).sort()).toEqual(["new/grown.md", "new/touched.md"]);
  // The contents "a" and "b" differ, but size and time agree, and only these are compared.
  expect(placesOf(difference.unchanged)).toEqual(["new/same.md"]);
  expect(takeActions().at(-1)).toMatchObject({ operation: "compareDirectories", path: "", modified: 2 });
});
