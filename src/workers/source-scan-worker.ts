/*
 * Runs one discovery scan as the thread loads. What the scan needs from outside it asks of the
 * main thread through the same port that later carries the result.
 */
import { parentPort, workerData } from "node:worker_threads";
import { walk } from "../main/features/import-v2/plugins/filesystem/walk/walk.ts";
import { askMainThread } from "../main/services/source-discovery/scan/ask-main-thread.ts";
import { detectSource } from "../main/services/source-discovery/scan/detect-source.ts";
import { probeSourceChange } from "../main/services/source-discovery/scan/probe-source-change.ts";
import { runDiscoveryScan } from "../main/services/source-discovery/scan/run-discovery-scan.ts";
import { ScanCancelToken } from "../main/services/source-discovery/scan/scan-cancel-token.ts";
import { createScanGrantReader } from "../main/services/source-discovery/scan/scan-grant-reader.ts";
import type { ScanMessage, ScanThreadTask } from "../main/services/source-discovery/scan/scan-messages.ts";

const port = parentPort!;
/**
 * The cell is taken out of the task and wrapped in a token, so the scan gets the token in its
 * place.
 */
const { cancelCell, ...task }: ScanThreadTask = workerData;
const cancelToken = new ScanCancelToken(cancelCell);
/**
 * The scan and the grant reader share one token, so that a cancellation reaches both.
 */
const result = await runDiscoveryScan({
  ...task,
  ...askMainThread(port),
  cancelToken,
  walk,
  probe: probeSourceChange,
  detect: detectSource,
  reader: createScanGrantReader(task.roots, cancelToken),
});
port.postMessage({ type: "result", result } satisfies ScanMessage);
// Comes after the result, since a closed port sends nothing. An open port with a listener would
// keep the thread alive.
port.close();
