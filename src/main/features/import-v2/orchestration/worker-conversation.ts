import { once } from "node:events";
import { setImmediate as nextTurn, setTimeout } from "node:timers/promises";
import { MessageChannel, type MessagePort } from "node:worker_threads";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { CommitGateAnswer, ImportWorkerMessage } from "../pipeline/import-progress-messages.ts";
import { routeWorkerLogs } from "./route-worker-logs.ts";

type ProgressMessage = Extract<ImportWorkerMessage, { readonly type: "progress" }>;

export interface WorkerConversationParts {
  readonly importId: string;
  readonly logger: NamedLogger;
  readonly onProgress: (message: ProgressMessage) => void;
  /** Called when the worker wants to write to the vault. Answers it on the port. */
  readonly onGateRequest: ((port: MessagePort) => void | Promise<void>) | undefined;
  /** Called when nobody else can write to the vault, and when they can again. */
  readonly onWriting: (isWriting: boolean) => void;
}

const LAST_WORDS_MS = 1000;

/** What the main part and the thread of one import say to each other while it runs. */
export class WorkerConversation {
  /** The worker's end. */
  readonly workerPort: MessagePort;
  readonly #parts: WorkerConversationParts;
  readonly #port: MessagePort;
  readonly #isOver: Promise<unknown>;
  #gateAnswer: Promise<void> | undefined;
  #lastStage: string | undefined;

  constructor(parts: WorkerConversationParts) {
    const { port1, port2 } = new MessageChannel();
    this.#parts = parts;
    this.#port = port1;
    this.workerPort = port2;
    this.#isOver = once(port1, "close");
    port1.on("message", (message) => this.#hear(message));
  }

  /** The last stage that the worker has named. */
  get lastStage(): string | undefined {
    return this.#lastStage;
  }

  /** Hears out what the worker has said last. After a cancellation it waits until the thread is gone. */
  async end({ isCancelled }: { readonly isCancelled: boolean }): Promise<void> {
    await this.#gateAnswer;
    // It is still ours when no thread has taken up the import.
    this.workerPort.close();
    await (isCancelled ? this.#isOver : Promise.race([this.#isOver, this.#waitForLastWords()]));
    this.#port.close();
    // A thread that was ended or has crashed can't say so.
    this.#parts.onWriting(false);
  }

  /** A worker closes its end when it is done. One that could not even be loaded never does. */
  #waitForLastWords(): Promise<void> {
    return setTimeout(LAST_WORDS_MS, undefined, { ref: false });
  }

  #hear(message: ImportWorkerMessage): void {
    const { importId, logger, onProgress } = this.#parts;
    switch (message.type) {
      case "progress":
        this.#lastStage = message.stage;
        onProgress(message);
        break;
      case "stage-started":
        this.#lastStage = message.stage;
        break;
      case "writing":
        this.#parts.onWriting(message.isWriting);
        break;
      case "log-record":
        routeWorkerLogs(importId, [message.record]);
        break;
      case "log-batch":
        routeWorkerLogs(importId, message.records);
        break;
      case "crash-signal": {
        const { lastStage, reason, error } = message;
        this.#lastStage = lastStage || this.#lastStage;
        logger.error("Worker crash signal received", { importId, lastStage, reason, error });
        break;
      }
      case "commit-gate-request":
        this.#gateAnswer = this.#answerGateRequest();
    }
  }

  async #answerGateRequest(): Promise<void> {
    const { importId, logger, onGateRequest } = this.#parts;
    if (!onGateRequest) {
      const message = "commit-gate-request received with no onGateRequest handler — aborting worker";
      logger.warn(message, { importId });
      return this.#refuseGate("no gate handler installed on executor");
    }
    try {
      await nextTurn();
      await onGateRequest(this.#port);
    } catch (error) {
      logger.error("onGateRequest handler threw", { importId, error });
      this.#refuseGate(`gate handler error: ${messageOf(error)}`);
    }
  }

  #refuseGate(reason: string): void {
    const answer: CommitGateAnswer = { type: "commit-gate-abort", reason };
    try {
      this.#port.postMessage(answer);
    } catch {
      // The worker has ended meanwhile.
    }
  }
}
