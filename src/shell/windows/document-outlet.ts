import type { CDPSession } from "puppeteer-core";
import type { BridgeCodec } from "../../../shared/bridge-codec.ts";
import type { MainMessage } from "./bridge-script.ts";
import type { LargeMessages } from "./large-messages.ts";

/** More messages in one evaluation take longer in all. */
const BATCH_MESSAGES = 100;

/** From here on the loopback is faster than the debugging pipe, soon many times over. */
const LARGE_CHARACTERS = 100_000;

export interface DocumentOutletOptions {
  readonly session: CDPSession;
  readonly codec: BridgeCodec;
  /** The document's own context: no later document receives what was meant for this one. */
  readonly uniqueContextId: string;
  readonly receiver: string;
  /** Absent where the document can't fetch from the loopback. */
  readonly largeMessages: LargeMessages | undefined;
}

/** Sends messages to one document, in order; those of one turn travel together. */
export class DocumentOutlet {
  readonly #options: DocumentOutletOptions;
  #batch: string[] = [];

  constructor(options: DocumentOutletOptions) {
    this.#options = options;
  }

  send(message: MainMessage): void {
    const text = this.#options.codec.encode(message);
    if (this.#batch.length === 0) queueMicrotask(() => this.#flush());
    this.#batch.push(text);
    if (this.#batch.length === BATCH_MESSAGES || text.length > LARGE_CHARACTERS) this.#flush();
  }

  #flush(): void {
    if (this.#batch.length === 0) return;
    const text = `[${this.#batch.join()}]`;
    this.#batch = [];
    const { session, uniqueContextId, receiver, largeMessages } = this.#options;
    const isLarge = largeMessages && text.length > LARGE_CHARACTERS;
    const expression = `${receiver}(${JSON.stringify(isLarge ? largeMessages.offer(text) : text)})`;
    // Fails only when the document is gone, and nobody waits any more.
    session.send("Runtime.evaluate", { expression, uniqueContextId }).catch(() => {});
  }
}
