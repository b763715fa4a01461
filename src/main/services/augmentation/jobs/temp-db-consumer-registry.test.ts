import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { EVENT_TYPE_IDS } from "../../../database/vault/schema/event-tables.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { TempDbConsumerRegistry } from "./temp-db-consumer-registry.ts";
import { tempJobs, VAULT_ID } from "./testing/temp-jobs.ts";

const DAY_MS = 86_400_000;

function tempConsumers() {
  const jobs = tempJobs();
  const clock = { now: 1000 };
  const consumers = new TempDbConsumerRegistry({
    getVaultDatabase: () => jobs.vault,
    logger: jobs.logger,
    clock: () => clock.now,
  });
  const leave = async (importId: string, ...names: string[]) => {
    const path = join(jobs.folder, `${importId}.sqlite`);
    writeFileSync(path, "");
    writeFileSync(`${path}-wal`, "");
    await consumers.registerTempDb(VAULT_ID, importId, path, names.length > 0 ? { consumers: names } : {});
    return path;
  };
  return { ...jobs, clock, consumers, leave };
}

it("deletes the database once the last consumer has settled", async () => {
  const { consumers, leave, logged } = tempConsumers();
  const path = await leave("import-1", "graph", "embedding", "graph");
  await consumers.markConsumerDone(VAULT_ID, "import-1", "embedding");
  await consumers.markConsumerDone(VAULT_ID, "import-1", "embedding");
  expect(existsSync(path)).toBe(true);
  const waiting = { importId: "import-1", consumer: "graph", tempDbPath: path };
  expect(consumers.listWaitingConsumers(VAULT_ID)).toEqual([waiting]);
  await consumers.markConsumerFailed(VAULT_ID, "import-1", "graph", "unreadable");
  expect([existsSync(path), existsSync(`${path}-wal`)]).toEqual([false, false]);
  expect(consumers.listWaitingConsumers(VAULT_ID)).toEqual([]);

  const unknown = { level: "warn", message: "Consumer state transition requested for unknown row" };
  expect(logged).not.toContainEqual(unknown);
  await consumers.markConsumerDone(VAULT_ID, "import-2", "graph");
  expect(logged).toContainEqual(unknown);
});

it("owes each import to whoever is registered, and lets one of them go", async () => {
  const { consumers, leave } = tempConsumers();
  await expect(leave("import-0")).rejects.toThrow("registerTempDb requires at least one consumer");
  consumers.registerTempDbConsumer("graph");
  consumers.registerTempDbConsumer("embedding");
  const paths = [await leave("import-1"), await leave("import-2")];
  consumers.unregisterTempDbConsumer("graph");
  const later = await leave("import-3");
  expect(await consumers.releaseConsumerTempDbs(VAULT_ID, "embedding")).toBe(3);
  expect([...paths, later].map(existsSync)).toEqual([true, true, false]);
  expect(await consumers.releaseConsumerTempDbs(VAULT_ID, "graph")).toBe(2);
  expect(paths.some(existsSync)).toBe(false);
});

it("removes after a day what nobody has settled, also what waits behind a job", async () => {
  const { vault, clock, consumers, create, leave } = tempConsumers();
  const refreshed = await leave("import-1", "embedding");
  const behind = await leave("import-2", "embedding");
  const eventId = addRow(vault, "event", { guid: "import-2", type: EVENT_TYPE_IDS.update });
  addRow(vault, "event_update", { event_id: eventId, datastore: null, datastore_guid: "notes" });
  await create({ datastoreGuid: "notes", sourceId: "import-before" });
  clock.now += DAY_MS;
  expect(await consumers.cleanupExpired(VAULT_ID)).toBe(0);
  await consumers.refreshTempDbTtl(VAULT_ID, "import-1");
  clock.now += 1;
  expect(await consumers.cleanupExpired(VAULT_ID)).toBe(1);
  expect([refreshed, behind].map(existsSync)).toEqual([true, false]);
});

it.each([
  ["running", "import", true],
  ["completed", "import", false],
  ["cancelled", "import", false],
  ["completed", "reprocess", false],
  ["failed", "reprocess", true],
] as const)("after a job that is %s for a source of type %s", async (status, sourceType, isKept) => {
  const { vault, consumers, create, leave, logged } = tempConsumers();
  const path = await leave("import-1", "graph");
  await create({ augmentationType: "graph_projection", sourceId: "import-1", sourceType });
  vault.run("UPDATE augmentation_jobs SET status = ?", status);
  const augmentationType = "graph_projection";
  await consumers.reconcileIfStale({
    vaultId: VAULT_ID,
    importId: "import-1",
    consumer: "graph",
    augmentationType,
  });
  expect(existsSync(path)).toBe(isKept);
  const hasFailed = logged.some(({ message }) => message === "Consumer marked failed");
  expect(hasFailed).toBe(status === "cancelled");
});
