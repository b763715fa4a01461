/*
 * Checks how the folder of a path is found and how segments are appended, for each scheme and for
 * plain physical paths. Each table row is one test that compares the result with an exact string.
 */
import { expect, it } from "vitest";
import { dirnameVirtualPath, joinVirtualPath } from "./virtual-path-parts.ts";

// A vault root is its own folder, so going up repeatedly ends there. A file directly on a drive
// gives "C:/" with its slash.
it.each([
  ["vault://vault-123/notes/daily.md", "vault://vault-123/notes"],
  ["vault://vault-123/notes\\daily.md", "vault://vault-123/notes"],
  ["vault://vault-123/notes", "vault://vault-123"],
  ["vault://vault-123", "vault://vault-123"],
  ["app://a", "app://"],
  ["app://logs/a.log", "app://logs"],
  ["system:///Users/me/docs/file.txt", "system:///Users/me/docs"],
  ["system:///home/me/a\\b.txt", "system:///home/me"],
  ["system://C:/a.txt", "system://C:/"],
  ["system://C:\\docs\\a.txt", "system://C:/docs"],
  ["system://\\\\server\\share\\a.txt", "system:////server/share"],
  ["/data/a.txt", "/data"],
])("the folder of %s is %s", (path, folder) => {
  expect(dirnameVirtualPath(path)).toBe(folder);
});

// Backslashes in the added segments separate folders, even where the one in a POSIX base such as
// "/home/me/a\\b" stays part of a name.
it.each([
  ["vault://vault-123", ["notes", "daily.md"], "vault://vault-123/notes/daily.md"],
  ["vault://vault-7/notes/", ["a\\b.md"], "vault://vault-7/notes/a/b.md"],
  ["app://", ["logs", "a.log"], "app://logs/a.log"],
  ["system:///Users/me/docs", ["subdir", "file.txt"], "system:///Users/me/docs/subdir/file.txt"],
  ["system:///home/me/a\\b", ["c\\d.txt"], "system:///home/me/a\\b/c/d.txt"],
  ["system://C:\\docs", ["a.txt"], "system://C:/docs/a.txt"],
  ["system:////server/share", ["a.txt"], "system:////server/share/a.txt"],
  ["/data", ["a", "b.txt"], "/data/a/b.txt"],
])("%s joined with %j is %s", (base, segments, joined) => {
  expect(joinVirtualPath(base, ...segments)).toBe(joined);
});
