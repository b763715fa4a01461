import { expect, it, onTestFinished } from "vitest";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { VaultQueryThreads } from "../../vault-query/vault-query-threads.ts";
import { VaultSearchService } from "./vault-search-service.ts";

const FIRST = "vault-1a";
const SECOND = "vault-2b";
const LOST = "vault-3c";

async function startService() {
  const dbInfra = tempInfrastructure({}, FIRST, SECOND);
  const api = new DatabaseAPI(appContext(), dbInfra);
  const blocks = new Map<string, number[]>();
  for (const vaultId of [FIRST, SECOND]) {
    await initializeVaultDatabase(api, vaultId);
    const vault = api.vault(vaultId);
    const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
    const add = (mtime: number) =>
      addRow(vault, "block", {
        content: `harbour ${mtime}`,
        mtime,
        datastore,
        container: null,
        root_id: null,
      });
    blocks.set(vaultId, [add(1), add(2), add(3)]);
  }
  const threads = new VaultQueryThreads(dbInfra);
  onTestFinished(() => threads.shutdown());
  const user = userContext(FIRST, LOST, SECOND);
  const service = new VaultSearchService({
    dbInfra,
    threads,
    contextService: { getActiveUserContext: async () => user },
  });
  return { blocks, service, vault: api.vault(FIRST) };
}

it("goes through the vaults page by page", async () => {
  const { blocks, service } = await startService();
  const found: string[] = [];
  const cursors: (string | undefined)[] = [];
  let cursor: string | undefined;
  do {
    const page = await service.search({ query: "harbour", limit: 2, cursor });
    found.push(...page.results.map(({ vaultId, blockId }) => `${vaultId}:${blockId}`));
    cursor = page.nextCursor;
    cursors.push(cursor);
  } while (cursor);
  expect(cursors).toEqual([`${FIRST}:2`, `${SECOND}:1`, undefined]);
  const all = [...blocks].flatMap(([vaultId, ids]) => ids.map((id) => `${vaultId}:${id}`));
  expect(found.toSorted()).toEqual(all.toSorted());

  const whole = await service.search({ query: "harbour", limit: 3 });
  expect(whole.nextCursor).toBe(`${LOST}:0`);
  expect(await service.search({ query: "harbour", limit: 3, vaultId: SECOND })).not.toHaveProperty(
    "nextCursor",
  );
  expect((await service.search({ query: "harbour", cursor: "vault-9z:0" })).results).toEqual([]);
});

it("goes on behind the passages with entries that hold the words all over", async () => {
  const { service, vault } = await startService();
  const add = (content: string, container: number | null = null) =>
    addRow(vault, "block", { content, container, is_entry: container ? 0 : 1, root_id: null, datastore: 1 });
  const mail = add("Lisbon flat");
  const expected = [add("The door in Lisbon"), add("Mind the door", mail), mail];
  const found: number[] = [];
  let cursor: string | undefined;
  do {
    const page = await service.search({ query: "lisbon door", limit: 1, cursor, vaultId: FIRST });
    found.push(...page.results.map(({ blockId }) => blockId));
    cursor = page.nextCursor;
  } while (cursor);
  expect([found[0], found.toSorted()]).toEqual([expected[0], expected.toSorted()]);
  expect((await service.search({ query: "lisbon saxophone" })).results).toEqual([]);
});

it("passes over a vault that can't be read, unless it must not", async () => {
  const { service } = await startService();
  expect((await service.search({ query: "harbour", vaultId: LOST })).results).toEqual([]);
  await expect(
    service.search({ query: "harbour", vaultId: LOST, failOnSearchError: true }),
  ).rejects.toThrow();
});

it("asks nothing for a blank search, and nothing more once it is cancelled", async () => {
  const { service } = await startService();
  const abortSignal = AbortSignal.abort();
  expect(await service.search({ query: " ", abortSignal })).toMatchObject({ results: [], totalResults: 0 });
  await expect(service.search({ query: "harbour", abortSignal })).rejects.toMatchObject({
    name: "AbortError",
    message: "Vault search aborted",
  });
});

it("narrows what it found", async () => {
  const { blocks, service } = await startService();
  const request = { vaultId: FIRST, blockIds: blocks.get(FIRST)!, filters: { contentContains: "HARBOUR 2" } };
  expect(await service.refineSearch(request, [FIRST])).toMatchObject({
    totalMatches: 1,
    excludedCount: 2,
    appliedFilters: ['contains="HARBOUR 2"'],
  });
  const nothing = { totalInput: 3, totalMatches: 0, excludedCount: 0 };
  expect(await service.refineSearch(request, [SECOND])).toMatchObject(nothing);
  expect(await service.refineSearch({ ...request, vaultId: LOST }, [LOST])).toMatchObject(nothing);
});
