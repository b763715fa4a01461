import { existsSync } from "node:fs";
import type { ConversationTraces, ConversationTracesParts } from "./conversation-traces.ts";

/** Has what is left of deleted and cleared conversations deleted, too. Many starts of the application find nothing. */
export class FormerConversations {
  readonly #parts: ConversationTracesParts;
  #traces: Promise<ConversationTraces> | undefined;

  constructor(parts: ConversationTracesParts) {
    this.#parts = parts;
  }

  /** Never fails: what stays goes the next time. */
  async erase(): Promise<void> {
    await (await this.#open()).erase();
  }

  /** For what was deleted before the application's last end, or by an earlier version. */
  async eraseLeftovers(): Promise<void> {
    // Who has never talked with the assistant gets no database for it.
    const hasTalked = existsSync(this.#parts.connectionManager.getDatabasePath("memory.db"));
    if (hasTalked) await this.erase();
  }

  async close(): Promise<void> {
    await (await this.#traces)?.close();
  }

  #open(): Promise<ConversationTraces> {
    this.#traces ??= import("./conversation-traces.ts").then(
      ({ ConversationTraces: Traces }) => new Traces(this.#parts),
    );
    return this.#traces;
  }
}
