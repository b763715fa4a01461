import type { BlockMetadata } from "../../../../framework/block-metadata.ts";
import { sourceTimeOrEpoch } from "../../../../framework/source-time-or-epoch.ts";
import { EntityType } from "../../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS, type PropertyFlags } from "../../../../shared/vocabulary/property-flags.ts";
import { DocumentShapes, EmailVariants, type Shape } from "../../../../shared/vocabulary/shapes.ts";
import { splitSender } from "../conversion/split-sender.ts";
import type { ThreadedEmail } from "./threaded-email.ts";

type Subtype = "draft" | "mailing-list" | "received";

const LIST_HEADERS = ["list-id", "list-post", "list-unsubscribe"];
const FORWARD_HEADERS = ["x-forwarded-for", "x-forwarded-message-id"];

const hasHeader = ({ headers }: ThreadedEmail, names: readonly string[]): boolean =>
  names.some((name) => headers[name]?.length);

/** What a mail is, for filters, reports and the window. */
export function extractEmailEntity(email: ThreadedEmail) {
  const subtype = subtypeOf(email);
  const variant = variantOf(email, subtype);
  const entity = { type: EntityType.Email, subtype, variant, properties: mapEmailProperties(email, variant) };
  const shape: Shape = DocumentShapes.entry.email(shapeVariantOf(email, subtype));
  return { entity, shape, propertyFlags: flagsOf(email) } satisfies BlockMetadata;
}

export function mapEmailProperties(email: ThreadedEmail, variant: string) {
  const { address: from, name: from_name } = splitSender(email.from);
  const date = dateOf(email).toISOString();
  const messageId = email.headers["message-id"]?.[0] ?? email.messageId;
  return {
    from,
    from_name,
    to: email.to,
    cc: email.cc,
    bcc: email.bcc,
    ...email.recipientNames,
    subject: email.subject,
    date,
    timestamp: date,
    message_id: messageId.replace(/^<|>$/g, ""),
    thread_id: email.threadId,
    in_reply_to: email.inReplyTo ?? undefined,
    references: email.references.length > 0 ? email.references : undefined,
    has_attachments: email.attachments.length > 0,
    is_draft: false,
    platform: "mbox",
    storage_format: "mbox",
    variant,
  };
}

/** When a mail was sent, for its blocks. */
export function dateOf({ date }: Pick<ThreadedEmail, "date">): Date {
  return sourceTimeOrEpoch(date ? new Date(date) : null);
}

function subtypeOf(email: ThreadedEmail): Subtype {
  if (email.flags.some((flag) => /draft/i.test(flag))) return "draft";
  return hasHeader(email, LIST_HEADERS) ? "mailing-list" : "received";
}

function shapeVariantOf(email: ThreadedEmail, subtype: Subtype): string {
  if (email.inReplyTo || email.references.length > 0) return EmailVariants.REPLY;
  if (hasHeader(email, FORWARD_HEADERS)) return EmailVariants.FORWARD;
  return subtype === "mailing-list" ? EmailVariants.MAILING_LIST : EmailVariants.RECEIVED;
}

function variantOf(email: ThreadedEmail, subtype: Subtype): string {
  const types = email.attachments.map(({ contentType }) => contentType.toLowerCase());
  if (types.some((type) => /^(?:text\/calendar|application\/ics)$/.test(type))) return "invitation";
  if (email.contentType === "multipart/report") return "report";
  return subtype === "draft" ? subtype : shapeVariantOf(email, subtype);
}

function flagsOf({ attachments, textContent }: ThreadedEmail): PropertyFlags {
  const text = textContent ?? "";
  const flags = { ...DEFAULT_PROPERTY_FLAGS, hasAttachments: attachments.length > 0 };
  for (const { contentType } of attachments) {
    const type = contentType.toLowerCase();
    if (type.startsWith("image/")) flags.hasImage = true;
    else if (type.startsWith("video/")) flags.hasVideo = true;
    else if (type.startsWith("audio/")) flags.hasAudio = true;
    else if (/pdf|document|msword/.test(type)) flags.hasDocument = true;
  }
  return { ...flags, hasCodeBlock: /```.*?```/s.test(text), hasLink: /https?:\/\/\S/.test(text) };
}
