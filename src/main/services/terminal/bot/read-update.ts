import type { Message, MessageEntity, MessageOrigin, Update, User } from "grammy/types";
import type { CommandEvent, InboundEvent, TextEvent } from "./inbound-event.ts";

const COMMAND = /^\/([A-Za-z0-9_]+)(?:@[A-Za-z0-9_]+)?(?:\s+([\s\S]*))?$/;

/** What an update means to the bot; nothing for kinds of content that it doesn't know. */
export function readUpdate(update: Update): InboundEvent | undefined {
  return parseCommandEvent(update) ?? parseTextEvent(update) ?? readCallback(update) ?? readReaction(update);
}

/** Nobody else's message is a command, whatever it says. */
export function parseCommandEvent({ message }: Update): CommandEvent | undefined {
  if (!message?.from || !message.text || message.forward_origin) return undefined;
  const [, command, args = ""] = COMMAND.exec(withAddresses(message.text, message.entities)) ?? [];
  if (command === undefined) return undefined;
  const origin = originOf(message, message.from.id);
  return { kind: "command", command, args: args.trim(), ...origin, ...readReply(message) };
}

export function parseTextEvent(update: Update): TextEvent | undefined {
  const { message } = update;
  if (!message?.from || !message.text || parseCommandEvent(update)) return undefined;
  return {
    kind: "text",
    text: withAddresses(message.text, message.entities),
    ...(message.forward_origin && { forwardedFrom: nameAuthor(message.forward_origin) }),
    ...originOf(message, message.from.id),
    ...readReply(message),
  };
}

/** An address behind words stands behind them in brackets. */
function withAddresses(text: string, entities: readonly MessageEntity[] = []): string {
  return entities
    .filter((entity) => entity.type === "text_link")
    .reduceRight((written, { offset, length, url }) => {
      const end = offset + length;
      return `${written.slice(0, end)} (${url})${written.slice(end)}`;
    }, text);
}

/** Who wrote a message before it was forwarded, as far as Telegram tells. */
export const findAuthor = (origin: MessageOrigin | undefined): User | undefined =>
  origin?.type === "user" ? origin.sender_user : undefined;

function nameAuthor(origin: MessageOrigin): string {
  switch (origin.type) {
    case "user":
      return nameOf(origin.sender_user);
    case "hidden_user":
      return origin.sender_user_name;
    case "chat":
      return nameOf(origin.sender_chat);
    case "channel":
      return nameOf(origin.chat);
  }
}

const nameOf = (author: Partial<Record<"title" | "first_name" | "last_name", string>>): string =>
  author.title ?? [author.first_name, author.last_name].filter(Boolean).join(" ");

/** A part of the other message that was chosen stands for it, and is all that there is of one from another chat. */
function readReply({ reply_to_message: repliedTo, external_reply: elsewhere, quote }: Message) {
  if (!repliedTo && !elsewhere) return {};
  const messageId = repliedTo?.message_id ?? elsewhere?.message_id;
  const { text: whole = repliedTo?.caption, entities = repliedTo?.caption_entities } = repliedTo ?? {};
  const text = quote?.text ?? (whole && withAddresses(whole, entities));
  const author = findAuthor(repliedTo?.forward_origin ?? elsewhere?.origin) ?? repliedTo?.from;
  return {
    replyTo: {
      ...(messageId !== undefined && { messageId }),
      ...(text !== undefined && { text }),
      ...(author && { fromUserId: author.id }),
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
