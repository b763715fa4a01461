import { expect, it } from "vitest";
import { VaultConnectionManager } from "../../database/connection/vault-connection-manager.ts";
import { DatabaseAPI } from "../../database/database-api.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { type BlockFetchByIdsRequest, fetchBlocksByIds } from "./fetch-blocks-by-ids.ts";

it("finds the blocks of several vaults by the ids of their sources", async () => {
  const dbInfra = tempInfrastructure({}, "vault-1a", "vault-2b", "vault-3c");
  const contents = { "vault-1a": ["a", "b"], "vault-2b": ["b", "c"] };
  for (const [vaultId, ids] of Object.entries(contents)) {
    await initializeVaultDatabase(new DatabaseAPI(appContext(), dbInfra), vaultId);
    const vault = new DatabaseAPI(userContext(vaultId), dbInfra).vault(vaultId);
    const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
    const json = { id_path: "[]", annotations_blocks: "", annotations_marks: "" };
    for (const id of [...ids, ...ids]) {
      const place = { datastore, container: null, root_id: null };
      addRow(vault, "block", { source_uid: id, content: `${id} of ${vaultId}`, ...place, ...json });
    }
  }
  const context = userContext("vault-3c", "vault-1a", "vault-2b");
  const fetch = async (request: Partial<BlockFetchByIdsRequest>) => {
    const ids = ["c", "x", "b", "a", "b"];
    const { data, ...rest } = await fetchBlocksByIds({ ids, context, dbInfra, ...request });
    return { ...rest, contents: data.map(({ content }) => content) };
  };
  try {
    expect(await fetch({})).toEqual({
      contents: ["c of vault-2b", "b of vault-1a", "a of vault-1a"],
      totalCount: 3,
      hasMore: false,
      queryOffset: 0,
      missingIds: ["x"],
    });
    expect(await fetch({ pagination: { offset: 1, limit: 1 } })).toEqual({
      contents: ["b of vault-1a"],
      totalCount: 3,
      hasMore: true,
      queryOffset: 1,
      missingIds: ["x"],
    });
    expect(await fetch({ database: "vault-2b" })).toMatchObject({
      contents: ["c of vault-2b", "b of vault-2b"],
      missingIds: ["x", "a"],
    });
    await expect(fetch({ database: "vault-9z" })).rejects.toThrow("Access denied to vault: 9z");
    expect(await fetch({ ids: [], pagination: { offset: 4 } })).toMatchObject({
      totalCount: 0,
      queryOffset: 4,
    });
  } finally {
    VaultConnectionManager.getInstance().closeAll();
  }
});
