import type { InlineKeyboardMarkup } from "grammy/types";
import type { CommandContext } from "./command-context.ts";

export async function reply({ dispatch, event }: CommandContext, text: string): Promise<void> {
  await dispatch({ kind: "sendText", chatId: event.chatId, text });
}

export async function replyWithButtons(
  { dispatch, event }: CommandContext,
  text: string,
  keyboard: InlineKeyboardMarkup["inline_keyboard"],
): Promise<void> {
  await dispatch({
    kind: "sendKeyboard",
    chatId: event.chatId,
    text,
    keyboard: { inline_keyboard: keyboard },
  });
}

/** Ends the waiting of the button that was pressed. */
export async function answerButton({ dispatch, event }: CommandContext, text?: string): Promise<void> {
  if (event.callbackId !== undefined) {
    await dispatch({ kind: "answerCallback", callbackId: event.callbackId, text });
  }
}
