import type { InlineKeyboardMarkup } from "grammy/types";

/** Plain text unless it says "markdown". */
export interface OutboundText {
  readonly chatId: string;
  readonly text: string;
  readonly format?: "markdown";
}

export interface OutboundMedia {
  readonly type: "photo" | "document" | "audio" | "voice";
  /** The id or the address of a file. */
  readonly source: string;
  readonly caption?: string;
}

export type OutboundAction =
  | (OutboundText & {
      readonly kind: "sendText";
      readonly replyToMessageId?: number;
      /** Called for each message that it takes. */
      readonly onSent?: (messageId: number) => void;
    })
  | (OutboundText & { readonly kind: "editText"; readonly messageId: number })
  | (OutboundText & { readonly kind: "sendKeyboard"; readonly keyboard: InlineKeyboardMarkup })
  | { readonly kind: "typing"; readonly chatId: string }
  | { readonly kind: "answerCallback"; readonly callbackId: string; readonly text?: string }
  | { readonly kind: "sendMedia"; readonly chatId: string; readonly media: readonly OutboundMedia[] };

/** Completes when everything was sent; rejects with the client's error. */
export type OutboundDispatcher = (action: OutboundAction) => Promise<void>;
