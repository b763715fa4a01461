import { type BotState, NEW_SESSION, type SessionState } from "./bot-state.ts";

/** Holds what the bot remembers while it runs. */
export class BotStateKeeper {
  #state: BotState = { startedAt: null, totalMessageCount: 0, sessions: new Map() };

  get state(): BotState {
    return this.#state;
  }

  setStartedAt(startedAt: number | null): void {
    this.#state = { ...this.#state, startedAt };
  }

  getSession(sessionKey: string): SessionState {
    return this.#state.sessions.get(sessionKey) ?? NEW_SESSION;
  }

  updateSession(sessionKey: string, patch: Partial<SessionState>): void {
    const session = { ...this.getSession(sessionKey), ...patch };
    this.#state = { ...this.#state, sessions: new Map(this.#state.sessions).set(sessionKey, session) };
  }

  countMessage(sessionKey: string): void {
    this.updateSession(sessionKey, { messageCount: this.getSession(sessionKey).messageCount + 1 });
    this.#state = { ...this.#state, totalMessageCount: this.#state.totalMessageCount + 1 };
  }
}
