import type { WorkerLogRecord } from "../../../../../shared/logging/worker-log-record.ts";

/** What the worker of an import tells the main part while it runs. */
export type ImportWorkerMessage =
  | {
      readonly type: "progress";
      readonly stage: string;
      /** 0 to 100 of the stage. */
      readonly percent: number;
      readonly message: string;
      readonly blocksProcessed?: number;
      readonly totalBlocks?: number;
    }
  | { readonly type: "stage-started"; readonly stage: string }
  /** Whether nobody else can write to the vault now. */
  | { readonly type: "writing"; readonly isWriting: boolean }
  | { readonly type: "log-record"; readonly record: WorkerLogRecord }
  | { readonly type: "log-batch"; readonly records: readonly WorkerLogRecord[] }
  | {
      readonly type: "crash-signal";
      readonly lastStage: string;
      readonly reason: string;
      readonly error: unknown;
    }
  /** Nothing is written to the vault before the answer. */
  | CommitGateRequest;

export type CommitGateRequest = { readonly type: "commit-gate-request" };
export type CommitGateProceed = { readonly type: "commit-gate-proceed" };
export type CommitGateAbort = { readonly type: "commit-gate-abort"; readonly reason: string };

/** What the main part answers. */
export type CommitGateAnswer = CommitGateProceed | CommitGateAbort;

export type ImportProgressPortMessage = ImportWorkerMessage | CommitGateAnswer;

/** @uncalled For messages that have no type yet. Those of the worker have one. */
export function isCommitGateRequest(message: unknown): message is CommitGateRequest {
  return typeOf(message) === "commit-gate-request";
}

export function isCommitGateProceed(message: unknown): message is CommitGateProceed {
  return typeOf(message) === "commit-gate-proceed";
}

export function isCommitGateAbort(message: unknown): message is CommitGateAbort {
  return (
    typeOf(message) === "commit-gate-abort" && typeof (message as { reason?: unknown }).reason === "string"
  );
}

function typeOf(message: unknown): unknown {
  return typeof message === "object" && message !== null && "type" in message ? message.type : undefined;
}
