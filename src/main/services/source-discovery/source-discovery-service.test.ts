import { expect, it, vi } from "vitest";
import type { DiscoveryScanResult } from "./scan/discovery-scan-run.ts";
import type { ThreadedScan } from "./scan/scan-in-thread.ts";
import { SourceDiscoveryService } from "./source-discovery-service.ts";
import type { SourceDiscoveryStore } from "./store/source-discovery-store.ts";

it("keeps apart the first scans of two vaults, which have the same number", async () => {
  const scanId = 1;
  const running = new Map<
    string,
    Pick<ThreadedScan, "cancelToken"> & PromiseWithResolvers<DiscoveryScanResult>
  >();
  const finishScan = vi.fn(async () => {});
  const ledger = {
    finishScan,
    failInterruptedScans: async () => 0,
    getUnsettledFindings: async () => [],
    createScan: async () => ({ scanId }),
    getScan: async () => ({ root_paths: "[]" }),
  };
  const service = new SourceDiscoveryService({
    ledger: ledger as unknown as SourceDiscoveryStore,
    createResolveDeps: async () => ({ importedFiles: { paths: [] } }) as never,
    emit: () => {},
    runScan({ vaultId, cancelToken }) {
      const end = Promise.withResolvers<DiscoveryScanResult>();
      running.set(vaultId, { cancelToken, ...end });
      return end.promise;
    },
  });
  const end = async (vaultId: string, permissionDeniedCount: number) => {
    const { cancelToken, resolve } = running.get(vaultId)!;
    const { cancelled } = cancelToken;
    resolve({ cancelled, scannedCount: 0, foundCount: 0, permissionDeniedCount });
    const status = cancelled ? "cancelled" : "completed";
    await vi.waitFor(() =>
      expect(finishScan).toHaveBeenCalledWith(vaultId, scanId, status, expect.anything()),
    );
  };
  const countSkipped = async (vaultId: string) =>
    (await service.getScanStatus({ vaultId, scanId })).skippedRoots;

  await service.startScan({ vaultId: "vault-home", roots: [] });
  await service.startScan({ vaultId: "vault-work", roots: [] });
  await service.cancelScan({ vaultId: "vault-home", scanId });
  await end("vault-home", 2);
  expect([await countSkipped("vault-home"), await countSkipped("vault-work")]).toEqual([2, undefined]);
  await service.cancelScan({ vaultId: "vault-work", scanId });
  await end("vault-work", 3);
  await service.startScan({ vaultId: "vault-work", roots: [] });
  expect([await countSkipped("vault-home"), await countSkipped("vault-work")]).toEqual([2, undefined]);
});
