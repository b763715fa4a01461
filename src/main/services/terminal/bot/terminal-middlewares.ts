import type { Context, MiddlewareFn } from "grammy";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { toSessionKey } from "./session-key.ts";
import type { TerminalAccessPolicy } from "./terminal-access-policy.ts";
import type { TerminalSessionQueue } from "./terminal-session-queue.ts";
import type { UpdateDeduplicator } from "./update-deduplicator.ts";

/** Tells what arrives, without its content. */
export function traceUpdates(logger: NamedLogger): MiddlewareFn {
  return (context, next) => {
    const kind = Object.keys(context.update).find((key) => key !== "update_id");
    logger.debug("Update received", { updateId: context.update.update_id, kind });
    return next();
  };
}

export function skipDuplicates(deduplicator: UpdateDeduplicator, logger: NamedLogger): MiddlewareFn {
  return async (context, next) => {
    const updateId = context.update.update_id;
    const chatId = sessionChatOf(context);
    const messageId = context.callbackQuery?.id ?? context.message?.message_id ?? 0;
    if (!deduplicator.isDuplicate(updateId, chatId, messageId)) return next();
    logger.debug("Skipping duplicate update", { updateId, chatId, messageId });
  };
}

export function admitOwner(policy: TerminalAccessPolicy, logger: NamedLogger): MiddlewareFn {
  return async (context, next) => {
    const userId = context.from?.id;
    if (userId === undefined) return logger.warn("Update with no user ID, skipping");
    // In a group others would read the answers, even those to the owner.
    if (context.chat?.type !== "private") {
      return logger.warn("Update from outside a private chat, skipping", { userId });
    }
    const { allowed, reason } = policy.check(userId);
    if (allowed) return next();
    logger.warn("Unauthorized user", { userId, reason });
    replyAside(context, reason, logger);
  };
}

export function queueBySession(queue: TerminalSessionQueue, logger: NamedLogger): MiddlewareFn {
  return async (context, next) => {
    const sessionKey = toSessionKey(sessionChatOf(context));
    const { accepted, reason } = queue.enqueue(sessionKey, next);
    if (accepted) return;
    logger.warn("Queue depth exceeded", { sessionKey, reason });
    replyAside(context, "Too many messages queued. Please wait a moment.", logger);
  };
}

function sessionChatOf(context: Context): string {
  return context.chat ? String(context.chat.id) : "";
}

// Not waited for: a reply that Telegram holds up would hold up everybody's updates.
function replyAside(context: Context, text: string, logger: NamedLogger): void {
  if (!context.message) return;
  context
    .reply(text)
    .catch((error: unknown) => logger.warn("A refusal could not be sent", { error: messageOf(error) }));
}
