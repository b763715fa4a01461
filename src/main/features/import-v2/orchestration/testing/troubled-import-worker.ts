// A worker script for tests: it fails in the way that its task says.
import { once } from "node:events";
import Database from "better-sqlite3";
import { emptyImportStatistics } from "../../../../../../shared/imports/import-statistics.ts";
import type { CommitGateAbort } from "../../pipeline/import-progress-messages.ts";
import type { ImportWorkerTask } from "../../pipeline/import-worker-task.ts";

export interface TroubledTask {
  /** A number to count up for as long as the thread lives, or the name of a trouble. */
  readonly trouble:
    | Int32Array
    | "none"
    | "throw-text"
    | "die"
    | "die-writing"
    | "fail"
    | "ask-for-gate"
    | "log";
}

export default async function troubledImportWorker(task: ImportWorkerTask): Promise<unknown> {
  const port = task._progressPort!;
  const { source } = task.data.importInput;
  const { trouble } = (source as { data: TroubledTask }).data;
  port.postMessage({ type: "progress", stage: "diff", percent: 1, message: "Comparing" });
  const end = (data: object, _workerLogs: object[] = []) => {
    port.close();
    return { data: { success: true, statistics: emptyImportStatistics(), ...data }, _workerLogs };
  };
  const fail = (message: string, code: string) => end({ success: false, error: { message, code } });

  if (typeof trouble !== "string") for (;;) Atomics.add(trouble, 0, 1);
  switch (trouble) {
    case "throw-text":
      throw "broken";
    case "die":
      return process.exit(1);
    case "die-writing":
      new Database(task.executionContext.dbPath).exec("BEGIN IMMEDIATE");
      port.postMessage({ type: "writing", isWriting: true });
      port.postMessage({ type: "commit-gate-request" });
      await once(port, "message");
      return process.exit(1);
    case "fail":
      return fail("Too much would go", "MASS_DELETION_BLOCKED");
    case "ask-for-gate": {
      port.postMessage({ type: "commit-gate-request" });
      const [{ reason }] = (await once(port, "message")) as [CommitGateAbort];
      return fail(reason, "CommitGateAbortedError");
    }
    case "log":
      return end({}, [{ level: "trace", message: "Odd", attributes: { detail: 1 } }, { level: "info" }]);
    case "none":
      return end({});
  }
}
