import { expect, it, onTestFinished, vi } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { EMPTY_TALLY } from "./compaction-tally.ts";
import { CompactionTallyStore } from "./compaction-tally-store.ts";

const VAULT = "vault-1a";
const clock = { now: 1000 };

function openStore(files = new Map<string, string>()) {
  const logger = OTelLoggerFactory.getLogger("test");
  const warn = vi.spyOn(logger, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const disk = {
    resolvePath: (vaultId: string) => `/${vaultId}/tally`,
    readFile: async (path: string) => files.get(path) ?? Promise.reject(new Error("ENOENT")),
    writeFileAtomic: async (path: string, text: string) => void files.set(path, text),
  };
  return { disk, files, store: new CompactionTallyStore(disk, logger, () => clock.now), warn };
}

it("counts over restarts, whoever deletes at the same time", async () => {
  const { files, store } = openStore();
  expect(await store.get(VAULT)).toEqual(EMPTY_TALLY);
  expect(files.size).toBe(0);
  await Promise.all([store.record(VAULT, 2), store.record(VAULT, 3), store.record("vault-2b", 10)]);

  const { store: restarted } = openStore(files);
  const snapshot = await restarted.get(VAULT);
  expect(snapshot).toEqual({ deletedVectors: 5, owedSince: 1000 });
  clock.now = 2000;
  await restarted.record(VAULT, 4);
  expect(await restarted.get(VAULT)).toEqual({ deletedVectors: 9, owedSince: 1000 });
  await restarted.subtract(VAULT, snapshot);
  expect(await openStore(files).store.get(VAULT)).toEqual({ deletedVectors: 4, owedSince: 2000 });
  await restarted.subtract(VAULT, { deletedVectors: 4 });
  expect(await openStore(files).store.get(VAULT)).toEqual(EMPTY_TALLY);
});

it("has a debt of which nobody knows since when it is owed count from its first reading on", async () => {
  const files = new Map([[`/${VAULT}/tally`, '{"deletedVectors":3}']]);
  clock.now = 5000;
  await openStore(files).store.get(VAULT);
  clock.now = 6000;
  expect(await openStore(files).store.get(VAULT)).toEqual({ deletedVectors: 3, owedSince: 5000 });
});

it.each(["no JSON", '{"deletedVectors":-1}', '{"deletedVectors":"many"}', "[]"])(
  "begins anew after %s",
  async (text) => {
    const { files, store } = openStore(new Map([[`/${VAULT}/tally`, text]]));
    expect(await store.get(VAULT)).toEqual(EMPTY_TALLY);
    await store.record(VAULT, 1);
    expect(await openStore(files).store.get(VAULT)).toMatchObject({ deletedVectors: 1 });
  },
);

it("goes on counting while nothing can be written", async () => {
  const { disk, files, store, warn } = openStore();
  const write = vi.spyOn(disk, "writeFileAtomic").mockRejectedValueOnce(new Error("ENOSPC"));
  await store.record(VAULT, 1);
  expect(warn).toHaveBeenCalledOnce();
  await store.record(VAULT, 1);
  expect(write).toHaveBeenCalledTimes(2);
  expect(await openStore(files).store.get(VAULT)).toMatchObject({ deletedVectors: 2 });
});
