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
  const privateChats = bot.chatType("private");
  privateChats.command("start", (context) =>
    context.reply("This bot is being set up. Please complete the setup in the Kestrune desktop app."),
  );
  privateChats.command("link", async (context) => {
    const userId = context.from?.id;
    if (userId === undefined) return;
    const code = context.match.trim();
    if (code === "") return void (await context.reply("Please provide a code: /link <code>"));
    const chatId = String(context.chat.id);
    const answer = linkCodeService.validate(code, userId, chatId);
    if (!answer.valid) {
      logger.warn("Link code validation failed", { userId, reason: answer.reason });
      return void (await context.reply(answer.reason));
    }
    logger.info("Link code validated successfully", { userId, chatId });
    // The code is used up: the link holds even if the reply can't be sent.
    try {
      await context.reply("Linked successfully! You can now use this bot from the Kestrune app.");
    } finally {
      void onLinkCompleted(userId, chatId);
    }
  });
  bot.catch(({ error, ctx }) =>
    logger.error("Gatekeeper bot error", { error: messageOf(error), updateId: ctx.update.update_id }),
  );
  return polling;
}
