import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";

interface SessionWork {
  /** Accepted and not yet finished. */
  readonly depth: number;
  readonly last: Promise<void>;
}

/** Does the work of one chat in its order, and that of several chats side by side. */
export class TerminalSessionQueue {
  readonly #maxDepth: number;
  readonly #logger: NamedLogger;
  readonly #sessions = new Map<string, SessionWork>();

  /** A `maxDepth` of 0 sets no limit. */
  constructor(maxDepth: number, logger: NamedLogger) {
    this.#maxDepth = maxDepth;
    this.#logger = logger;
  }

  get activeSessionCount(): number {
    return this.#sessions.size;
  }

  getDepth(sessionKey: string): number {
    return this.#sessions.get(sessionKey)?.depth ?? 0;
  }

  enqueue(sessionKey: string, handler: () => Promise<void>): { accepted: boolean; reason?: string } {
    const depth = this.getDepth(sessionKey);
    if (this.#maxDepth > 0 && depth >= this.#maxDepth) {
      const reason = `Queue depth exceeded for session ${sessionKey} (max: ${this.#maxDepth})`;
      return { accepted: false, reason };
    }
    const previous = this.#sessions.get(sessionKey)?.last ?? Promise.resolve();
    const last = previous.then(() => this.#run(sessionKey, handler));
    this.#sessions.set(sessionKey, { depth: depth + 1, last });
    return { accepted: true };
  }

  /** Waits for the work accepted so far. */
  async drain(): Promise<void> {
    await Promise.all([...this.#sessions.values()].map(({ last }) => last));
  }

  async #run(sessionKey: string, handler: () => Promise<void>): Promise<void> {
    try {
      await handler();
    } catch (error) {
      this.#logger.error("Queue handler failed, skipping to next", { sessionKey, error: messageOf(error) });
    }
    const session = this.#sessions.get(sessionKey);
    if (!session || session.depth <= 1) this.#sessions.delete(sessionKey);
    else this.#sessions.set(sessionKey, { ...session, depth: session.depth - 1 });
  }
}
