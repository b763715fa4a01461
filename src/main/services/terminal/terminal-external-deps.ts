import type { TerminalSetupState } from "../../../../shared/terminal/terminal-state.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type {
  TerminalEngine,
  TerminalModels,
  TerminalSearch,
  TerminalThreads,
} from "./bot/terminal-services.ts";
import type { TurnTracker } from "./engine/terminal-engine-adapter.ts";

export interface BotIdentity {
  readonly botId: number;
  readonly username: string;
}

/** Through which the chat bot reaches what the application keeps and can do. What can't be stored throws. */
export interface TerminalExternalDeps {
  readonly logger: NamedLogger;
  /** The user may have to unlock it first. */
  getToken(): Promise<string | null>;
  setToken(token: string): Promise<void>;
  deleteToken(): void;
  getSetupState(): TerminalSetupState;
  setSetupState(state: TerminalSetupState): void;
  getOwnerUserId(): number | null;
  setOwnership(userId: number, chatId: string): void;
  getBotIdentity(): BotIdentity | null;
  setBotIdentity(identity: BotIdentity): void;
  clearTerminalSettings(): void;
  readonly agentEngine: TerminalEngine & { setHitlBridge?(bridge: TurnTracker | null): void };
  readonly models: TerminalModels;
  readonly threads: TerminalThreads;
  readonly search?: TerminalSearch;
}
