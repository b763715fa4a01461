import { expect, it } from "vitest";
import { isPathPermitted } from "./is-path-permitted.ts";

it.each([
  ["vault://vault-1", "vault://vault-1", true],
  ["vault://vault-1/notes/a.md", "vault://vault-1/", true],
  ["vault://vault-1\\notes\\a.md", "vault://vault-1", true],
  ["vault://vault-12/a.md", "vault://vault-1", false],
  ["app://agents/project:v:12/a", "app://agents/project:v:1", false],
  ["app://agents/a/../b/x", "app://agents/a", false],
  ["app://agents/a/x/../y", "app://agents/a", true],
  ["vault://vault-1/../vault-2/a.md", "vault://vault-1", false],
  ["app://anything", "app://", true],
  ["system:///etc/hosts", "system:///", true],
  ["system:///etc/hosts", "app://", false],
  ["system://C:/Users/a", "system:///", true],
  ["/data/import/a.csv", "/data/import", true],
  ["/data/imports/a.csv", "/data/import", false],
  ["data/import/a.csv", "/data/import", false],
])("%s under %s: %s", (path, entry, permitted) => {
  expect(isPathPermitted(path, [entry])).toBe(permitted);
});
