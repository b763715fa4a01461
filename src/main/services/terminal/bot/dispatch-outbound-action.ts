import { type Api, GrammyError } from "grammy";
import type { InlineKeyboardMarkup } from "grammy/types";
import { formatInThread } from "../format/format-in-thread.ts";
import { type AnswerPiece, toPlainPieces } from "../format/split-message.ts";
import type { OutboundAction, OutboundMedia, OutboundText } from "./outbound-action.ts";

/** The most that Telegram takes in one message. */
export const MAX_MESSAGE_LENGTH = 4_096;

interface MessageExtras {
  readonly reply_parameters?: { readonly message_id: number; readonly allow_sending_without_reply: true };
  readonly reply_markup?: InlineKeyboardMarkup;
}

type Send = (text: string, parseMode?: "MarkdownV2") => Promise<unknown>;

/** Performs one action through the Bot API, and rejects with the client's error. */
export async function dispatchOutboundAction(action: OutboundAction, api: Api): Promise<void> {
  switch (action.kind) {
    case "sendText": {
      const { replyToMessageId: target } = action;
      // The message may have been deleted.
      const reply = { message_id: target ?? 0, allow_sending_without_reply: true } as const;
      const extras = target === undefined ? {} : { reply_parameters: reply };
      return sendPieces(api, action.chatId, await toPieces(action), () => extras, action.onSent);
    }
    case "sendKeyboard": {
      const pieces = await toPieces(action);
      const extras = { reply_markup: action.keyboard };
      return sendPieces(api, action.chatId, pieces, (piece) => (piece === pieces.at(-1) ? extras : {}));
    }
    case "editText": {
      const { chatId, messageId } = action;
      // A message that exists can't become two.
      const [piece] = await toPieces(action);
      return sendPiece(piece as AnswerPiece, (text, parseMode) =>
        api.editMessageText(chatId, messageId, text, parseMode && { parse_mode: parseMode }),
      );
    }
    case "typing":
      await api.sendChatAction(action.chatId, "typing");
      return;
    case "answerCallback":
      return answerCallback(api, action.callbackId, action.text);
    case "sendMedia":
      for (const item of action.media) await sendMedia(api, action.chatId, item);
  }
}

async function toPieces({ text, format }: OutboundText): Promise<AnswerPiece[]> {
  return format === "markdown"
    ? formatInThread({ markdown: text, limit: MAX_MESSAGE_LENGTH })
    : toPlainPieces(text, MAX_MESSAGE_LENGTH);
}

async function sendPieces(
  api: Api,
  chatId: string,
  pieces: readonly AnswerPiece[],
  extrasOf: (piece: AnswerPiece) => MessageExtras,
  onSent?: (messageId: number) => void,
): Promise<void> {
  for (const piece of pieces) {
    const extras = extrasOf(piece);
    await sendPiece(piece, async (text, parseMode) => {
      const options = { ...extras, ...(parseMode && { parse_mode: parseMode }) };
      const { message_id } = await api.sendMessage(chatId, text, options);
      onSent?.(message_id);
    });
  }
}

async function sendPiece({ formatted, plain }: AnswerPiece, send: Send): Promise<void> {
  if (formatted === undefined) return void (await send(plain));
  try {
    await send(formatted, "MarkdownV2");
  } catch (error) {
    // Better without its formatting than not at all.
    if (!(error instanceof GrammyError) || error.error_code !== 400) throw error;
    await send(plain);
  }
}

async function answerCallback(api: Api, callbackId: string, text?: string): Promise<void> {
  try {
    await api.answerCallbackQuery(callbackId, text === undefined ? {} : { text });
  } catch (error) {
    // Pressed while the bot was away: nobody waits any more, but what the button asks for still counts.
    if (!(error instanceof GrammyError) || !error.description.includes("query is too old")) throw error;
  }
}

async function sendMedia(api: Api, chatId: string, { type, source, caption }: OutboundMedia): Promise<void> {
  const options = { caption };
  switch (type) {
    case "photo":
      await api.sendPhoto(chatId, source, options);
      return;
    case "document":
      await api.sendDocument(chatId, source, options);
      return;
    case "audio":
      await api.sendAudio(chatId, source, options);
      return;
    case "voice":
      await api.sendVoice(chatId, source, options);
  }
}
