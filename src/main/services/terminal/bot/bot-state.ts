/** Replaced on every change, never changed in place. */
export interface BotState {
  /** In milliseconds; null while the bot doesn't run. */
  readonly startedAt: number | null;
  readonly totalMessageCount: number;
  readonly sessions: ReadonlyMap<string, SessionState>;
}

/** What the bot remembers of one chat. Its model is kept with the conversation. */
export interface SessionState {
  readonly debugMode: boolean;
  readonly messageCount: number;
  /** Without one the engine knows the chat's thread. */
  readonly threadId?: string;
}

export const NEW_SESSION: SessionState = { debugMode: false, messageCount: 0 };
