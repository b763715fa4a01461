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
  /** From now on, nothing is sent any more, not even what waits for the network. */
  close(): void;
  createDispatcher(): OutboundDispatcher;
}

/** One bot with all that it needs: started once, stopped once, then disposed of. */
export interface TerminalInstance {
  start(): Promise<void>;
  /** Puts what is pending to the agent, whose answers are owed until the next start. Takes ten seconds at most. */
  stop(): Promise<void>;
  /** Drops what is pending, and sends nothing any more. */
  dispose(): void;
  getBotState(): BotState;
  getRegisteredCommands(): { name: string; description: string; example: string }[];
  setHitlBridge(bridge: ApprovalAnswers | undefined): void;
  readonly botInstance: TerminalBot;
}
