import type { Update } from "grammy/types";

/**
 * Telegram forgets updates as soon as it is asked for those behind them. Until they are safe here it is asked for the same
 * ones again, so that none is lost if the application ends.
 */
export class UpdateHolder {
  readonly #areSafe: () => boolean;
  readonly #held = new Set<number>();
  #firstOffset: number | undefined;
  #isHolding = false;

  constructor(areSafe: () => boolean) {
    this.#areSafe = areSafe;
  }

  /** Whether the last poll could not wait for news. */
  get isHolding(): boolean {
    return this.#isHolding;
  }

  holdBack<Poll extends object>(poll: Poll): Poll {
    this.#isHolding = !this.#areSafe();
    if (this.#isHolding) return { ...poll, offset: this.#firstOffset, timeout: 0 };
    this.#firstOffset = (poll as { readonly offset?: number }).offset;
    this.#held.clear();
    return poll;
  }

  takeNew(updates: readonly Update[]): Update[] {
    const news = updates.filter(({ update_id: id }) => !this.#held.has(id));
    for (const { update_id: id } of news) this.#held.add(id);
    return news;
  }
}
