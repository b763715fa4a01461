import { Worker } from "node:worker_threads";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import type { DiscoveryScanResult, ScanConfidant, ScanTask } from "./discovery-scan-run.ts";
import type { ScanCancelToken } from "./scan-cancel-token.ts";
import type { ScanAnswer, ScanMessage, ScanQuestion, ScanThreadTask } from "./scan-messages.ts";

export interface ThreadedScan extends ScanTask, ScanConfidant {
  readonly cancelToken: ScanCancelToken;
}

/** Walks and reads in a thread of its own, and answers here what that asks of the vault. */
export async function scanInThread(scan: ThreadedScan): Promise<DiscoveryScanResult> {
  const { scanId, vaultId, roots, knownPaths, options, cancelToken } = scan;
  const cancelCell = cancelToken.cell;
  const workerData: ScanThreadTask = { scanId, vaultId, roots, knownPaths, options, cancelCell };
  const thread = new Worker(locateWorkerScript("source-scan-worker.ts"), { workerData });
  const { promise, resolve, reject } = Promise.withResolvers<DiscoveryScanResult>();
  thread.on("message", async (message: ScanMessage) => {
    if (message.type === "question") thread.postMessage(await answer(scan, message.id, message.question));
    else if (message.type === "event") scan.emit(message.eventName, message.payload);
    else if (message.type === "permission-denied") scan.onPermissionDenied?.();
    else resolve(message.result);
  });
  thread.on("error", reject);
  thread.on("exit", (code) => reject(new Error(`The scan's thread ended with exit code ${code}`)));
  return promise;
}

async function answer(
  { ledger, resolve }: ScanConfidant,
  id: number,
  { name, parameters }: ScanQuestion,
): Promise<ScanAnswer> {
  try {
    const operation = (name === "resolve" ? resolve : ledger[name]) as (...parameters: unknown[]) => unknown;
    return { id, value: await operation(...parameters) };
  } catch (error) {
    return { id, error };
  }
}
