import { expect, it } from "vitest";
import { parseResourceLink } from "./resource-link.ts";

it.each([
  ["kestrune://vault/vault-7/block/42", { vaultId: "vault-7", type: "block", by: "id", id: "42" }],
  [
    "kestrune://vault/vault-7/datastore/guid/a-1?x=1",
    { vaultId: "vault-7", type: "datastore", by: "guid", id: "a-1" },
  ],
  ["kestrune://block/uid/a%2Fb", { vaultId: undefined, type: "block", by: "uid", id: "a/b" }],
  ["kestrune://datastore/3", { vaultId: undefined, type: "datastore", by: "id", id: "3" }],
  ["kestrune://vault/vault-7", null],
  ["kestrune://", null],
])("reads %s", (uri, link) => expect(parseResourceLink(uri)).toEqual(link));
