import { expect, it } from "vitest";
import {
  AGENT,
  agentOf,
  startVaultActions,
  USER,
  VAULT,
} from "../../block-navigation/testing/start-vault-actions.ts";
import { createCiteAction } from "./create-cite-action.ts";
import { createGetByIdsAction } from "./create-get-by-ids-action.ts";
import { createGetByUriAction } from "./create-get-by-uri-action.ts";

async function startLookups() {
  const vault = await startVaultActions((parts) => [
    createGetByIdsAction(parts),
    createGetByUriAction(parts),
    createCiteAction(parts),
  ]);
  const note = vault.addBlock("A note", { ctime: 0, mtime: 0 });
  const secrets = vault.addDatastore({ ai_access: "denied" });
  const secret = vault.addBlock("A secret", { datastore: secrets });
  const doomed = vault.addBlock("Gone", { datastore: vault.addDatastore({ status: "deleting" }) });
  const get = (action: string, input: object, caller = USER) =>
    vault.ask(`vault.${action}`, { vaultId: VAULT, ...input }, caller);
  return { ...vault, note, secret, doomed, get };
}

it("gets blocks by their ids, and hides others like missing ones", async () => {
  const { doomed, get, note, notes, secret } = await startLookups();
  const ids = [secret, 999, doomed, note];
  expect(await get("get.byIds", { ids }, AGENT)).toMatchObject({
    hits: [{ id: note, excerpt: "A note", datasourceName: "files" }],
    derivation_method: "structural",
    scope: { applied_filters: { ids }, datastores_searched: [notes] },
    limitations: [secret, 999, doomed].map((id) => `ids-not-found:${id}`),
  });
  expect(await get("get.byIds", { ids: [secret] })).toMatchObject({
    hits: [{ id: secret }],
    limitations: [],
  });
  expect(await get("get.byIds", { ids }, agentOf(notes))).toBe(
    "Action 'vault.get.byIds' can't be used in a conversation that is limited to chosen sources.",
  );
});

it("gets a block by its address", async () => {
  const { get, note, secret } = await startLookups();
  const read = (uri: string, caller = USER) => get("get.byUri", { uri }, caller);
  for (const vault of ["", "vault/1A/", "vault/VAULT-1a/"]) {
    expect(await read(`kestrune://${vault}block/${note}`)).toMatchObject({ hits: [{ id: note }] });
  }
  for (const [uri, limitation] of [
    [`kestrune://vault/2b/block/${note}`, "cross-vault-not-supported"],
    ["kestrune://block/uid/a", "uri-variant-not-supported"],
    ["kestrune://datastore/1", "uri-unresolved"],
    ["kestrune://block/abc", "uri-malformed"],
    ["https://example.com", "uri-malformed"],
    ["kestrune://block/999", "block-not-found"],
    [`kestrune://block/${secret}`, "block-not-found"],
  ] as const) {
    expect(await read(uri, AGENT), uri).toMatchObject({ hits: [], limitations: [limitation] });
  }
});

it("cites a block with where it comes from", async () => {
  const { get, note, notes, registry, secret } = await startLookups();
  const scopeContext = { id: 99, words: ["notes of mine"] };
  const citation = await get("cite", { id: note, scopeContext });
  expect(citation).toMatchObject({
    hits: [
      { id: note, excerpt: "A note", datasourceName: "files", derivationMethod: "composed", scopeContext },
    ],
    derivation_method: "composed",
    scope: { applied_filters: { id: note, words: ["notes of mine"] }, datastores_searched: [notes] },
    limitations: [],
  });
  expect(await get("cite", { id: secret }, AGENT)).toMatchObject({
    hits: [],
    limitations: ["block-not-found"],
  });
  const { sanitizeInputForReceipt, sanitizeOutputForReceipt } = registry.get("vault.cite")!;
  const kept = [sanitizeInputForReceipt?.({ id: note, scopeContext }), sanitizeOutputForReceipt?.(citation)];
  expect(JSON.stringify(kept)).not.toContain("notes of mine");
});
