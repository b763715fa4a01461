import { expect, it, vi } from "vitest";
import type { CatalogSource } from "./catalog-source.ts";
import { RawModelCatalogService } from "./raw-model-catalog-service.ts";
import { liveEntry } from "./sources/build-entries.ts";

const entry = (id: string) =>
  liveEntry("internal-local", id, { displayName: id, recommended: true, executionTargetId: `x:${id}` });
const source = (label: string, ...entries: unknown[]): CatalogSource => ({
  label,
  enumerate: async () => entries,
});
const idsOf = ({ models }: { models: readonly { providerModelId: string }[] }) =>
  models.map(({ providerModelId }) => providerModelId);

it("keeps the models of all sources but those that fail or give something else", async () => {
  const failing = { enumerate: () => Promise.reject(new TypeError("key sk-1")) };
  const misfit = { ...entry("c"), runtime: "elsewhere" };
  const service = new RawModelCatalogService(() => [
    source("good", entry("a"), misfit),
    failing,
    source("bad", misfit, { ...entry("d"), extra: 1 }),
    source("last", entry("b")),
  ]);
  const catalog = await service.getRawCatalog();
  expect(idsOf(catalog)).toEqual(["a", "b"]);
  expect(catalog.diagnostics.map(({ severity, message }) => [severity, message])).toEqual([
    ["warn", 'Dropped 1 invalid model(s) from source "good".'],
    ["error", 'Source "source-1" failed: TypeError.'],
    ["error", 'Source "bad" produced 2 model(s) but none were valid.'],
  ]);
});

it("lets only the newest refresh replace the catalogue, whichever ends last", async () => {
  const slow = Promise.withResolvers<unknown[]>();
  const fast = Promise.withResolvers<unknown[]>();
  const answers = [slow, fast];
  const service = new RawModelCatalogService(() => [{ enumerate: () => answers.shift()!.promise }]);
  const listener = vi.fn();
  service.subscribe(() => {
    throw new Error("A listener fails");
  });
  service.subscribe(listener);

  const first = service.getRawCatalog();
  const second = service.refresh();
  const joining = service.getRawCatalog();
  fast.resolve([entry("new")]);
  expect([idsOf(await second), idsOf(await joining)]).toEqual([["new"], ["new"]]);
  slow.resolve([entry("old")]);
  expect(idsOf(await first)).toEqual(["old"]);
  expect(idsOf(await service.getRawCatalog())).toEqual(["new"]);
  expect(listener).toHaveBeenCalledTimes(1);
});

it("goes on with the last catalogue when the sources can't be found", async () => {
  const resolveSources = vi.fn<() => CatalogSource[]>(() => {
    throw new Error("Closed");
  });
  const service = new RawModelCatalogService(resolveSources);
  await expect(service.getRawCatalog()).rejects.toThrow("Closed");
  resolveSources.mockReturnValueOnce([source("s", entry("a"))]);
  const good = await service.getRawCatalog();
  expect(await service.refresh()).toBe(good);
});
