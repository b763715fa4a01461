/*
 * Resolves one collection of three items against a vault that holds only two of the blocks. It
 * then checks which source got its text, which were left out and why, and what the database says
 * afterwards. The last check relies on the resolver waiting for the marking before it answers.
 */
import { expect, it } from "vitest";
import { DatabaseAPI } from "../../database/database-api.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { startVaultActions, USER, VAULT } from "../block-navigation/testing/start-vault-actions.ts";
import { READS_EVERYTHING } from "../reading-scope/reading-scope.ts";
import { SourceResolver } from "./source-resolver.ts";

it("reads as many texts as are asked for, and marks what has vanished from a collection", {
  timeout: 20_000,
}, async () => {
  const { addBlock, parts, vault } = await startVaultActions(() => []);
  const [one, two] = ["One", "Two"].map((uid) => addBlock(`${uid} is long`, { source_uid: uid }));
  const collection = addRow(vault, "vault_collection", { guid: "reading" });
  // The blocks were added as One, Two, but the collection lists Two at 0 and One at 2. With room
  // for a single source, the text read is that of Two, so the position decides.
  for (const [position, uid] of ["Two", "Gone", "One"].entries()) {
    const item = { collection_id: collection, block_source_uid: uid, position, state: "live" };
    addRow(vault, "vault_collection_item", item);
  }
  const dbApi = new DatabaseAPI(USER.ctx, parts.dbInfra);
  const resolver = new SourceResolver({ threads: parts.threads, dbApi, reader: READS_EVERYTHING });
  const found = await resolver.resolve({
    vaultId: VAULT,
    selectors: [{ type: "collection", collectionGuid: "reading", includeTombstones: true }],
    texts: { maxSources: 1, maxCharsPerSource: 2 },
  });
  expect(found.projectionSources).toMatchObject([{ blockId: two, content: "Two" }]);
  expect(found.leftOut).toMatchObject([
    { sourceUid: "Gone", reason: "liveness-gap" },
    { blockId: one, reason: "no room left" },
  ]);
  // All three items went in as live, so the tombstone in the middle comes from resolving.
  const states = vault.all("SELECT state FROM vault_collection_item ORDER BY position");
  expect(states).toEqual([{ state: "live" }, { state: "tombstoned" }, { state: "live" }]);
});
