import type { BotState, SessionState } from "../bot/bot-state.ts";
import type { CommandEvent } from "../bot/inbound-event.ts";
import type { OutboundDispatcher } from "../bot/outbound-action.ts";
import type { CommandServices } from "../bot/terminal-services.ts";

/** What a command sees of the message that called it. */
export interface CommandContext {
  readonly event: CommandEvent;
  readonly sessionKey: string;
  /** As it was when the command came. */
  readonly botState: BotState;
  readonly dispatch: OutboundDispatcher;
  readonly deps: CommandServices;
  getSession(): SessionState;
  updateSession(patch: Partial<SessionState>): void;
}
