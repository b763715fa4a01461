export type ConnectionStatus = "connecting" | "connected" | "disconnected";

/** How far the setup of the chat bot has come. */
export type TerminalSetupState = "unconfigured" | "token_only" | "linked";

export interface TerminalStatus {
  readonly status: ConnectionStatus;
  readonly setupState: TerminalSetupState;
  readonly botUsername?: string | undefined;
  /** Why the bot has ended by itself, in words for the user. */
  readonly problem?: string | undefined;
  /** The bot runs, but Telegram can't be reached just now. */
  readonly isOffline: boolean;
  /** Milliseconds. */
  readonly uptime?: number | undefined;
  readonly messageCount: number;
  readonly currentModel: null;
  readonly debugMode: false;
  readonly activeSessions: number;
}

export type TokenCheck =
  | { readonly valid: true; readonly botId: number; readonly username: string }
  | { readonly valid: false; readonly error: string };

export type GatekeeperStart =
  { readonly started: true } | { readonly started: false; readonly error: string };

export interface LinkCode {
  readonly code: string;
  /** In milliseconds since the epoch. */
  readonly expiresAt: number;
}

export interface LinkStatus {
  readonly hasActiveCode: boolean;
  readonly expiresAt: number | null;
  readonly attemptsRemaining: number;
  readonly linked: boolean;
  readonly linkedUserId: number | null;
  readonly linkedChatId: string | null;
}
