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
    this.#add(this.#options.codec.encode(message));
  }

  /** Answers a request with what another thread has encoded, without a look at it. */
  sendEncoded(requestId: number, json: Uint8Array): void {
    const { largeMessages } = this.#options;
    const start = `["answer",${requestId},`;
    if (largeMessages && json.length > LARGE_CHARACTERS) {
      this.#flush();
      this.#deliver(largeMessages.offer(`[${start}`, json, "]]"));
    } else {
      this.#add(`${start}${new TextDecoder().decode(json)}]`);
    }
  }

  #add(message: string): void {
    if (this.#batch.length === 0) queueMicrotask(() => this.#flush());
    this.#batch.push(message);
    if (this.#batch.length === BATCH_MESSAGES || message.length > LARGE_CHARACTERS) this.#flush();
  }

  #flush(): void {
    if (this.#batch.length === 0) return;
    const text = `[${this.#batch.join()}]`;
    this.#batch = [];
    const { largeMessages } = this.#options;
    this.#deliver(largeMessages && text.length > LARGE_CHARACTERS ? largeMessages.offer(text) : text);
  }

  /** Takes messages, or the path at which they wait. */
  #deliver(text: string): void {
    const { session, uniqueContextId, receiver } = this.#options;
    const expression = `${receiver}(${JSON.stringify(text)})`;
    // Fails only when the document is gone, and nobody waits any more.
    session.send("Runtime.evaluate", { expression, uniqueContextId }).catch(() => {});
  }
}
