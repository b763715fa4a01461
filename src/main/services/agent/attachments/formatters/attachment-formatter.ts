import type { AttachmentContentItem, AttachmentType } from "../processing/attachment-spec.ts";

interface FormatterOptions {
  readonly reply: {
    readonly messageId: string;
    readonly timestamp?: string | undefined;
    readonly role?: string | undefined;
  };
  readonly block: { readonly blockId: string; readonly display?: string | undefined };
  readonly file: {
    readonly fileName: string;
    readonly path?: string;
    /** Models aren't told where files lie on this computer. */
    readonly includePath?: boolean;
    readonly mimeType?: string | undefined;
    readonly processingMode?: string;
  };
  readonly image: {
    readonly altText?: string | undefined;
    readonly source?: string;
    readonly multiModal?: boolean;
  };
}

/** Writes what was found of an attachment for a model to read, or nothing. */
export interface AttachmentFormatter<Type extends AttachmentType> {
  format(items: readonly AttachmentContentItem[], options: FormatterOptions[Type]): string;
}
