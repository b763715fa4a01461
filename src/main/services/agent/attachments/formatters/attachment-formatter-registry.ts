import type { AttachmentType } from "../processing/attachment-spec.ts";
import type { AttachmentFormatter } from "./attachment-formatter.ts";
import { BlockAttachmentFormatter } from "./block-attachment-formatter.ts";
import { FileAttachmentFormatter } from "./file-attachment-formatter.ts";
import { ImageAttachmentFormatter } from "./image-attachment-formatter.ts";
import { ReplyAttachmentFormatter } from "./reply-attachment-formatter.ts";

type Formatters = { [Type in AttachmentType]: AttachmentFormatter<Type> };

const formatters: Formatters = {
  reply: ReplyAttachmentFormatter,
  block: BlockAttachmentFormatter,
  file: FileAttachmentFormatter,
  image: ImageAttachmentFormatter,
};

/** How each kind of attachment is written, for the whole process. */
export const AttachmentFormatterRegistry = {
  getFormatter<Type extends AttachmentType>(type: Type): Formatters[Type] {
    if (!Object.hasOwn(formatters, type)) throw new Error(`No formatter found for attachment type: ${type}`);
    return formatters[type];
  },

  registerFormatter<Type extends AttachmentType>(type: Type, formatter: Formatters[Type]): void {
    formatters[type] = formatter;
  },
};
