import type { Message, Update } from "grammy/types";
import type { CommandEvent, InboundEvent, TextEvent } from "./inbound-event.ts";

const COMMAND = /^\/([A-Za-z0-9_]+)(?:@[A-Za-z0-9_]+)?(?:\s+([\s\S]*))?$/;

/** What an update means to the bot; nothing for kinds of content that it doesn't know. */
export function readUpdate(update: Update): InboundEvent | undefined {
  return parseCommandEvent(update) ?? parseTextEvent(update) ?? readCallback(update) ?? readReaction(update);
}

export function parseCommandEvent({ message }: Update): CommandEvent | undefined {
  const [, command, args = ""] = COMMAND.exec(message?.text ?? "") ?? [];
  if (!message?.from || command === undefined) return undefined;
  const origin = originOf(message, message.from.id);
  return { kind: "command", command, args: args.trim(), ...origin, ...readReply(message) };
}

export function parseTextEvent(update: Update): TextEvent | undefined {
  const { message } = update;
  if (!message?.from || !message.text || parseCommandEvent(update)) return undefined;
  return { kind: "text", text: message.text, ...originOf(message, message.from.id), ...readReply(message) };
}

/** A part of the other message that was chosen stands for it, and is all that there is of one from another chat. */
function readReply({ reply_to_message: repliedTo, external_reply: elsewhere, quote }: Message) {
  if (!repliedTo && !elsewhere) return {};
  const messageId = repliedTo?.message_id ?? elsewhere?.message_id;
  const text = quote?.text ?? repliedTo?.text ?? repliedTo?.caption;
  const fromUserId = repliedTo?.from?.id;
  return {
    replyTo: {
      ...(messageId !== undefined && { messageId }),
      ...(text !== undefined && { text }),
      ...(fromUserId !== undefined && { fromUserId }),
    },
  };
}

function originOf(message: Message, userId: number) {
  return {
    chatId: String(message.chat.id),
    userId,
    messageId: message.message_id,
    timestamp: message.date * 1_000,
  };
}

function readCallback({ callback_query: query }: Update): InboundEvent | undefined {
  if (!query?.message) return undefined;
  return {
    kind: "callback",
    data: query.data ?? "",
    chatId: String(query.message.chat.id),
    userId: query.from.id,
    messageId: query.message.message_id,
    callbackId: query.id,
  };
}

function readReaction({ message_reaction: reaction }: Update): InboundEvent | undefined {
  if (!reaction?.user) return undefined;
  return {
    kind: "reaction",
    chatId: String(reaction.chat.id),
    userId: reaction.user.id,
    messageId: reaction.message_id,
  };
}
