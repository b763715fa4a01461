/*
 * Pins down resource addresses in both directions: what parseResourceUri reads from them, with
 * null for those it refuses, and what buildResourceUri writes. The two aren't mirror images: a
 * collection is read with or without "guid" in its path, but written without it.
 */
import { expect, it } from "vitest";
import { buildResourceUri, parseResourceUri } from "./resource-uri.ts";

// Digits give a numeric id, while "abc" stays a string. Behind "uid" the slash in a/b belongs to
// the id, whereas "extra" behind a number is dropped. Escapes are decoded, so a%2Fb is one chunk
// id, and a lone % gives null. A context package needs its manifest or chunk. "constructor" is a
// name that plain objects inherit, and it must not pass for a type.
it.each([
  ["kestrune://block/123", { type: "block", id: 123, identifier: "primary" }],
  [
    "kestrune://vault/vault-1/block/123",
    { type: "block", id: 123, identifier: "primary", vaultGuid: "vault-1" },
  ],
  ["kestrune://block/12/extra", { type: "block", id: 12, identifier: "primary" }],
  ["kestrune://block/abc", { type: "block", id: "abc", identifier: "primary" }],
  ["kestrune://block/uid/a/b", { type: "block", id: "a/b", identifier: "source_uid" }],
  ["kestrune://datasource/notes", { type: "datasource", id: "notes", identifier: "name" }],
  ["kestrune://collection/xyz", { type: "collection", id: "xyz", identifier: "guid" }],
  ["kestrune://collection/guid/xyz", { type: "collection", id: "xyz", identifier: "guid" }],
  [
    "kestrune://vault/v%201/context-package/my%20package/manifest",
    {
      type: "context-package",
      id: "my package",
      identifier: "guid",
      vaultGuid: "v 1",
      contextPackagePart: { kind: "manifest" },
    },
  ],
  [
    "kestrune://vault/v1/context-package/p1/chunk/a%2Fb",
    {
      type: "context-package",
      id: "p1",
      identifier: "guid",
      vaultGuid: "v1",
      contextPackagePart: { kind: "chunk", chunkId: "a/b" },
    },
  ],
  ["kestrune://vault/v1/context-package/%/manifest", null],
  ["kestrune://vault/v1/context-package/p1", null],
  ["kestrune://context-package/p1", null],
  ["kestrune://constructor/1", null],
  ["kestrune://block/", null],
  ["https://block/1", null],
])("reads %s", (uri, resource) => {
  expect(parseResourceUri(uri)).toEqual(resource);
});

it.each<[Parameters<typeof buildResourceUri>, string]>([
  [["block", 123, "primary", "vault-1"], "kestrune://vault/vault-1/block/123"],
  [["block", "abc", "source_uid"], "kestrune://block/uid/abc"],
  [["project", "abc", "guid"], "kestrune://project/guid/abc"],
  [["datasource", "notes"], "kestrune://datasource/notes"],
  [["collection", "xyz", "guid"], "kestrune://collection/xyz"],
])("writes the address of %j", (resource, uri) => {
  expect(buildResourceUri(...resource)).toBe(uri);
});

// The arguments have no place for a manifest or chunk, and parsing refuses an address without one,
// so building throws.
it("leaves the addresses of context packages to these", () => {
  expect(() => buildResourceUri("context-package", "p1")).toThrow("manifest or chunk URI templates");
});
