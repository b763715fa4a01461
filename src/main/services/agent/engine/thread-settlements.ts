interface ThreadChatSettlement {
  activeCount: number;
  readonly promise: Promise<void>;
  readonly resolve: () => void;
}

/** Knows in which conversations answers are wanted or written. */
export class ThreadSettlements {
  readonly #active = new Map<string, ThreadChatSettlement>();

  /** Gives what ends it. */
  markThreadChatActive(threadId: string): () => void {
    const settlement = this.#active.get(threadId) ?? { activeCount: 0, ...Promise.withResolvers<void>() };
    this.#active.set(threadId, settlement);
    settlement.activeCount += 1;
    let isReleased = false;
    return () => {
      if (isReleased) return;
      isReleased = true;
      settlement.activeCount -= 1;
      if (settlement.activeCount > 0) return;
      this.#active.delete(threadId);
      settlement.resolve();
    };
  }

  /** Resolves when no answer is wanted or written in the conversation. */
  async waitForThreadChatSettlement(threadId: string): Promise<void> {
    await this.#active.get(threadId)?.promise;
  }
}
