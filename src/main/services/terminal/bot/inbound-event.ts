/** Where an event comes from. Times are in milliseconds. */
interface EventOrigin {
  readonly chatId: string;
  readonly userId: number;
  readonly messageId: number;
}

export interface TextEvent extends EventOrigin {
  readonly kind: "text";
  readonly text: string;
  readonly timestamp: number;
  readonly replyTo?: { readonly messageId: number; readonly text?: string; readonly fromUserId?: number };
}

export interface CommandEvent extends EventOrigin {
  readonly kind: "command";
  readonly command: string;
  readonly args: string;
  readonly timestamp: number;
  /** Set when a button was pressed. */
  readonly callbackId?: string;
}

export interface Attachment {
  readonly type: "photo" | "document" | "audio" | "voice";
  readonly fileId: string;
  readonly fileName?: string;
  readonly mimeType?: string;
  readonly fileSize?: number;
}

export interface MediaEvent extends EventOrigin {
  readonly kind: "media";
  readonly attachments: readonly Attachment[];
  readonly caption?: string;
  readonly timestamp: number;
  readonly mediaGroupId?: string;
}

export interface CallbackEvent extends EventOrigin {
  readonly kind: "callback";
  readonly data: string;
  readonly callbackId: string;
}

export interface ReactionEvent extends EventOrigin {
  readonly kind: "reaction";
}

export type InboundEvent = TextEvent | CommandEvent | MediaEvent | CallbackEvent | ReactionEvent;
