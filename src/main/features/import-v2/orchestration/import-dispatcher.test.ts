import { expect, it } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ActiveImport } from "./active-import.ts";
import { ActiveImports } from "./active-imports.ts";
import { ImportDispatcher } from "./import-dispatcher.ts";
import { importRequest } from "./testing/start-imports.ts";

it("imports into each vault one by one, for which no other vault waits", async () => {
  const imports = new ActiveImports({ progress() {} });
  const running = new Map<string, { active: ActiveImport; end: () => void }>();
  const dispatcher = new ImportDispatcher({
    logger: OTelLoggerFactory.getLogger("test"),
    imports,
    limits: { maxConcurrentImports: 2, maxQueuedImports: 10 },
    announcer: { started() {} },
    power: { keepAwake() {}, letSleep() {} },
    executeImportPipeline(active) {
      const { promise, resolve } = Promise.withResolvers<void>();
      running.set(active.importId, { active, end: resolve });
      return promise.finally(() => running.delete(active.importId));
    },
  });
  const start = (importId: string, vaultId: string) =>
    dispatcher.dispatchSingleImport(importId, { ...importRequest(), vaultId });
  const listRunning = () => [...running.keys()].join();

  for (const id of ["a1", "a2", "a3"]) start(id, "vault-a");
  expect(start("b1", "vault-b")).toMatchObject({ message: "Import operation started" });
  start("c1", "vault-c");
  expect(listRunning()).toBe("a1,b1");
  running.get("b1")!.end();
  await expect.poll(listRunning).toBe("a1,c1");

  running.get("a1")!.active.waitsForUser = true;
  dispatcher.processQueue();
  expect(listRunning()).toBe("a1,c1,a2");
  for (const id of ["a1", "c1"]) running.get(id)!.end();
  await expect.poll(listRunning).toBe("a2");
  running.get("a2")!.end();
  await expect.poll(listRunning).toBe("a3");
});
