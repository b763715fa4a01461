/** Where an event comes from. Times are in milliseconds. */
interface EventOrigin {
  readonly chatId: string;
  readonly userId: number;
  readonly messageId: number;
}

/** Written as a reply to another message. */
interface Reply {
  readonly replyTo?: { readonly messageId?: number; readonly text?: string; readonly fromUserId?: number };
}

export interface TextEvent extends EventOrigin, Reply {
  readonly kind: "text";
  readonly text: string;
  /** The name of who wrote it, if that was not the owner just now. */
  readonly forwardedFrom?: string;
  readonly timestamp: number;
}

export interface CommandEvent extends EventOrigin, Reply {
  readonly kind: "command";
  readonly command: string;
  readonly args: string;
  readonly timestamp: number;
  /** Set when a button was pressed. */
  readonly callbackId?: string;
}

export interface CallbackEvent extends EventOrigin {
  readonly kind: "callback";
  readonly data: string;
  readonly callbackId: string;
}

export interface ReactionEvent extends EventOrigin {
  readonly kind: "reaction";
}

export type InboundEvent = TextEvent | CommandEvent | CallbackEvent | ReactionEvent;
