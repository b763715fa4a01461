import type { MessagePort } from "node:worker_threads";
import type { ImportWorkerMessage } from "./import-progress-messages.ts";

/** The worker's end of the channel to the main part. An import may have none. */
export class ProgressPort {
  readonly #port: MessagePort | undefined;
  #isOpen: boolean;

  constructor(port: MessagePort | undefined) {
    this.#port = port;
    this.#isOpen = port !== undefined;
    port?.once("close", () => {
      this.#isOpen = false;
    });
  }

  /** Whether the message is on its way. Never throws. */
  post(message: ImportWorkerMessage): boolean {
    if (!this.#port || !this.#isOpen) return false;
    try {
      this.#port.postMessage(message);
      return true;
    } catch {
      return false;
    }
  }

  close(): void {
    this.#isOpen = false;
    this.#port?.close();
  }
}
