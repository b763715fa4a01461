import type { Bot } from "grammy";
import type { BotState } from "./bot-state.ts";
import type { OutboundDispatcher } from "./outbound-action.ts";
import type { ApprovalAnswers } from "./terminal-services.ts";

/** The bot as Telegram sees it. */
export interface TerminalBot {
  readonly bot: Bot;
  /** Polling goes on in the background. */
  start(): void;
  stop(): Promise<void>;
  createDispatcher(): OutboundDispatcher;
}

/** One bot with all that it needs: started once, stopped once, then disposed of. */
export interface TerminalInstance {
  start(): Promise<void>;
  /** Answers what is pending; takes ten seconds at most. */
  stop(): Promise<void>;
  /** Drops what is pending. */
  dispose(): void;
  getBotState(): BotState;
  getRegisteredCommands(): { name: string; description: string; example: string }[];
  setHitlBridge(bridge: ApprovalAnswers | undefined): void;
  readonly botInstance: TerminalBot;
}
