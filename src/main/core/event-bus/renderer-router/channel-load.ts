interface ChannelState {
  /** Messages since `lastFlush`. */
  pendingCount: number;
  lastFlush: number;
}

const RELIEF_AFTER_MS = 1000;

/** Knows which window channels have had as many messages as the page should get at once. */
export class ChannelLoad {
  readonly #maxPendingPerChannel: number;
  readonly #channelStates = new Map<string, ChannelState>();

  constructor(maxPendingPerChannel: number) {
    this.#maxPendingPerChannel = maxPendingPerChannel;
  }

  canSendToChannel(channel: string): boolean {
    return this.#currentState(channel).pendingCount < this.#maxPendingPerChannel;
  }

  /** Failed messages count too: a channel that keeps failing needs the same rest. */
  countMessage(channel: string): void {
    const { pendingCount, lastFlush } = this.#currentState(channel);
    this.#channelStates.set(channel, { pendingCount: pendingCount + 1, lastFlush });
  }

  clear(): void {
    this.#channelStates.clear();
  }

  #currentState(channel: string): ChannelState {
    const state = this.#channelStates.get(channel);
    const now = Date.now();
    return state && now - state.lastFlush <= RELIEF_AFTER_MS ? state : { pendingCount: 0, lastFlush: now };
  }
}
