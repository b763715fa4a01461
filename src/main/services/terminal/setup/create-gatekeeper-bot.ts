import type { Context } from "grammy";
import { messageOf } from "../../../libs/message-of.ts";
import { PollingBot, type PollingBotOptions } from "../bot/polling-bot.ts";
import type { LinkCodeService } from "./link-code-service.ts";

export interface GatekeeperBotOptions
  extends Pick<PollingBotOptions, "token" | "logger" | "onFailure" | "onReachable" | "client"> {
  readonly linkCodeService: LinkCodeService;
  /** Not waited for: it stops this bot. */
  readonly onLinkCompleted: (userId: number, chatId: string) => Promise<void>;
}

export type GatekeeperBot = Pick<PollingBot, "start" | "stop">;

const POLLING_TIMEOUT_SECONDS = 30;

/** Answers nothing but the code by which the owner is found, and only in private chats. */
export function createGatekeeperBot(options: GatekeeperBotOptions): GatekeeperBot {
  const { linkCodeService, logger, onLinkCompleted } = options;
  const polling = new PollingBot({
    ...options,
    pollingTimeout: POLLING_TIMEOUT_SECONDS,
    allowedUpdates: ["message"],
  });
  const { bot } = polling;
  const report = (error: unknown, { update }: Context) =>
    logger.error("Gatekeeper bot error", { error: messageOf(error), updateId: update.update_id });
  // Not waited for: a reply to somebody who floods the bot would hold up the owner's code.
  const reply = (context: Context, text: string) =>
    void context.reply(text).catch((error: unknown) => report(error, context));

  const privateChats = bot.chatType("private");
  privateChats.command("start", (context) =>
    reply(context, "This bot is being set up. Please complete the setup in the Kestrune desktop app."),
  );
  privateChats.command("link", (context) => {
    const userId = context.from?.id;
    if (userId === undefined) return;
    const code = context.match.trim();
    if (code === "") return reply(context, "Please provide a code: /link <code>");
    const chatId = String(context.chat.id);
    const answer = linkCodeService.validate(code, userId, chatId);
    if (!answer.valid) {
      logger.warn("Link code validation failed", { userId, reason: answer.reason });
      return reply(context, answer.reason);
    }
    reply(context, "Linked successfully! You can now use this bot from the Kestrune app.");
    logger.info("Link code validated successfully", { userId, chatId });
    void onLinkCompleted(userId, chatId);
  });
  bot.catch(({ error, ctx }) => report(error, ctx));
  return polling;
}
