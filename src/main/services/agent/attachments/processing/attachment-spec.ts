import type { ReadsOn } from "../../../vault-query/reading/tell-part.ts";

export interface BlockAttachmentConfig {
  readonly blockId: string;
  readonly includeText: boolean;
  readonly includeMetadata: boolean;
  readonly summarize?: boolean | undefined;
  readonly maxTokens?: number | undefined;
}

export interface ReplyAttachmentConfig {
  readonly messageId: string;
  readonly threadId: string;
  readonly includeTimestamp: boolean;
  readonly includeRole: boolean;
}

export interface FileAttachmentConfig {
  readonly path: string;
  readonly fileName?: string | undefined;
  readonly mimeType?: string | undefined;
  readonly processingMode: "full" | "summary" | "metadata";
  /** In bytes. Zero stands for no limit. */
  readonly maxSize?: number | undefined;
  /** How a model names it to `fs.workspace.read`, which gives it the rest of a long text. */
  readonly nameToRead?: string | undefined;
}

export type ImageSource =
  | { readonly type: "path"; readonly path: string; readonly mimeType?: string | undefined }
  | { readonly type: "base64"; readonly data: string; readonly mimeType: string }
  | { readonly type: "url" };

export interface ImageAttachmentConfig {
  readonly source: ImageSource;
  readonly altText?: string | undefined;
  /** Whether the model sees the picture itself. */
  readonly multiModal: boolean;
}

interface AttachmentConfigs {
  readonly block: BlockAttachmentConfig;
  readonly reply: ReplyAttachmentConfig;
  readonly file: FileAttachmentConfig;
  readonly image: ImageAttachmentConfig;
}

export type AttachmentType = keyof AttachmentConfigs;

/** Something that a model gets to read with a message. */
export type AttachmentSpec<Type extends AttachmentType = AttachmentType> = {
  [Each in Type]: {
    readonly type: Each;
    readonly display?: string | undefined;
    readonly config: AttachmentConfigs[Each];
  };
}[Type];

/** A piece of what an attachment turned out to hold. */
export interface AttachmentContentItem {
  readonly type: "text" | "metadata" | "file" | "image";
  readonly content: string;
  readonly mimeType?: string | undefined;
  /** How the model gets the rest, where this is only the beginning. */
  readonly readsOn?: ReadsOn | undefined;
  readonly metadata?: Readonly<Record<string, unknown>>;
}
