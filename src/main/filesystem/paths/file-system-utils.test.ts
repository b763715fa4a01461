/*
 * Checks the path and item helpers on small items built in memory, with no disk involved. The
 * `item` helper makes each one from a slash-separated path under a single vault root, and a case
 * sets only the details it is about. The expectations pin down edge cases such as ties, missing
 * folders, empty lists and dotfiles.
 */
import { describe, expect, it } from "vitest";
import type { FileSystemItem } from "./file-system-item.ts";
import { FileSystemUtils } from "./file-system-utils.ts";
import { formatEventError } from "./format-event-error.ts";

function item(path: string, details: Partial<FileSystemItem> = {}): FileSystemItem {
  const times = { createdAt: 0, modifiedAt: 0, accessedAt: 0, birthTime: 0 };
  const minimal = FileSystemUtils.createMinimalItem("vault://vault-1", path.split("/"));
  // The details come last so that they win over the defaults, such as the type "file".
  return { ...minimal, ...times, type: "file", size: 1, mode: 0, ...details };
}

const names = (items: readonly FileSystemItem[]) => items.map(({ name }) => name);

describe("file items", () => {
  it("form a tree; what lies below a missing folder is left out", () => {
    const folder = { type: "directory" } as const;
    const items = [
      item("a", folder),
      item("a/b", folder),
      item("a/b/c.md"),
      item("a/x/lost.md"),
      item("d.md"),
    ];
    // Both have one segment, the least among the items, so they form the top. "a/x/lost.md" is
    // grouped under "a/x", a folder that no node asks for.
    const [a, d] = FileSystemUtils.buildTree(items);
    expect([a?.item.name, d?.item.name]).toEqual(["a", "d.md"]);
    expect(a?.children.map((child) => child.item.name)).toEqual(["b"]);
    expect(a?.children[0]?.children.map((child) => child.item.name)).toEqual(["c.md"]);
  });

  it("are sorted both ways, equal ones in their given order", () => {
    const items = [item("b", { size: 2 }), item("Ä", { size: 1 }), item("a", { size: 2 })];
    expect(names(FileSystemUtils.sort(items, "size"))).toEqual(["Ä", "b", "a"]);
    // "b" and "a" tie at size 2 and stay in their given order here too, which reversing the
    // ascending result would not achieve.
    expect(names(FileSystemUtils.sort(items, "size", "desc"))).toEqual(["b", "a", "Ä"]);
    // The collator puts "Ä" beside "a"; by plain character codes it would come after "b".
    expect(names(FileSystemUtils.sort(items, "name"))).toEqual(["a", "Ä", "b"]);
  });

  it("are summed up; on ties the first counts", () => {
    const items = [item("a", { size: 4 }), item("b", { size: 4 }), item("f", { type: "directory", size: 2 })];
    // The folder's size counts in the total but not in the number of files: (4 + 4 + 2) / 2 = 5.
    expect(FileSystemUtils.getStats(items)).toMatchObject({
      totalFiles: 2,
      totalDirectories: 1,
      averageSize: 5,
      largestFile: { name: "a" },
      newestFile: { name: "a" },
    });
    expect(FileSystemUtils.getStats([])).toMatchObject({ averageSize: 0, largestFile: undefined });
  });
});

describe("segments", () => {
  it("are related to each other", () => {
    // Taking the functions off the object works because none of them uses `this`.
    const { getRelativePath, findCommonAncestor, isDescendant, getAncestors } = FileSystemUtils;
    // Only "a" is shared, so two steps lead up from "c" and "b" before "d" leads down.
    expect(getRelativePath(["a", "b", "c"], ["a", "d"])).toEqual(["..", "..", "d"]);
    expect(
      findCommonAncestor([
        ["a", "b", "c"],
        ["a", "b"],
        ["a", "b", "d"],
      ]),
    ).toEqual(["a", "b"]);
    expect(isDescendant(["a", "b"], ["a"])).toBe(true);
    expect(isDescendant(["a"], ["a"])).toBe(false);
    expect(getAncestors(["a", "b"])).toEqual([["a"], ["a", "b"]]);
  });

  it("are split from their root", () => {
    const { parsePath } = FileSystemUtils;
    // With two slashes "config" belongs to the root; with three, as below, the root ends before it
    // and "config" is the first segment.
    expect(parsePath("app://config/a.json")).toEqual({ uriRoot: "app://config", pathSegments: ["a.json"] });
    expect(parsePath("app:///config/a.json")).toEqual({
      uriRoot: "app://",
      pathSegments: ["config", "a.json"],
    });
    expect(() => parsePath("config")).toThrow("Invalid path: config");
    expect(FileSystemUtils.validateUriRoot("vault://")).toBe(false);
    expect(FileSystemUtils.validateUriRoot("app://")).toBe(true);
  });
});

it.each([
  ["archive.tar.gz", ".gz", undefined],
  [".gitignore", "", undefined],
  ["photo.PNG", ".PNG", "image/png"],
  ["ends with.", ".", undefined],
])("%s has the extension %j", (name, extension, mimeType) => {
  // Only the last dot counts, and a dot at the very start begins a name, not an extension. The
  // case is kept here and ignored when the MIME type is looked up.
  expect(FileSystemUtils.getExtension(name)).toBe(extension);
  expect(FileSystemUtils.getMimeType(extension)).toBe(mimeType);
});

it("errors in events can be told without their text", () => {
  const missing = Object.assign(new Error("no such file: /home/a"), { code: "ENOENT" });
  expect(formatEventError(missing, true)).toBe("Error (ENOENT)");
  expect(formatEventError(new TypeError("/home/a"), true)).toBe("TypeError");
  // A thrown value that is not an Error could itself be a path, so nothing of it is shown.
  expect(formatEventError("/home/a", true)).toBe("UnknownError");
  expect(formatEventError(missing, false)).toBe("no such file: /home/a");
});
