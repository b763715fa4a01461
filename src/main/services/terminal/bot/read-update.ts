import type { Message, Update } from "grammy/types";
import type { Attachment, CommandEvent, InboundEvent, MediaEvent, TextEvent } from "./inbound-event.ts";

const COMMAND = /^\/([A-Za-z0-9_]+)(?:@[A-Za-z0-9_]+)?(?:\s+([\s\S]*))?$/;

/** What an update means to the bot; nothing for kinds of content that it doesn't know. */
export function readUpdate(update: Update): InboundEvent | undefined {
  return (
    parseCommandEvent(update) ??
    parseTextEvent(update) ??
    parseMediaEvent(update) ??
    readCallback(update) ??
    readReaction(update)
  );
}

export function parseCommandEvent({ message }: Update): CommandEvent | undefined {
  const [, command, args = ""] = COMMAND.exec(message?.text ?? "") ?? [];
  if (!message?.from || command === undefined) return undefined;
  return { kind: "command", command, args: args.trim(), ...originOf(message, message.from.id) };
}

export function parseTextEvent(update: Update): TextEvent | undefined {
  const { message } = update;
  if (!message?.from || !message.text || parseCommandEvent(update)) return undefined;
  const { reply_to_message: repliedTo } = message;
  return {
    kind: "text",
    text: message.text,
    ...originOf(message, message.from.id),
    ...(repliedTo && {
      replyTo: {
        messageId: repliedTo.message_id,
        ...(repliedTo.text !== undefined && { text: repliedTo.text }),
        ...(repliedTo.from && { fromUserId: repliedTo.from.id }),
      },
    }),
  };
}

export function parseMediaEvent({ message }: Update): MediaEvent | undefined {
  if (!message?.from) return undefined;
  const attachments = readAttachments(message);
  if (attachments.length === 0) return undefined;
  return {
    kind: "media",
    attachments,
    ...originOf(message, message.from.id),
    ...(message.caption && { caption: message.caption }),
    ...(message.media_group_id && { mediaGroupId: message.media_group_id }),
  };
}

function readAttachments({ photo, document, audio, voice }: Message): Attachment[] {
  const largest = photo?.at(-1);
  return [
    ...(largest ? [{ type: "photo" as const, fileId: largest.file_id, fileSize: largest.file_size }] : []),
    ...(document ? [{ type: "document" as const, ...describeFile(document) }] : []),
    ...(audio ? [{ type: "audio" as const, ...describeFile(audio) }] : []),
    ...(voice ? [{ type: "voice" as const, ...describeFile(voice) }] : []),
  ];
}

interface SentFile {
  readonly file_id: string;
  readonly file_name?: string;
  readonly mime_type?: string;
  readonly file_size?: number;
}

function describeFile(file: SentFile): Omit<Attachment, "type"> {
  return {
    fileId: file.file_id,
    fileName: file.file_name,
    mimeType: file.mime_type,
    fileSize: file.file_size,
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
