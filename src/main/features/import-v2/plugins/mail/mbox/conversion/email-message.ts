import type { SourceByteRange } from "../reading/source-byte-range.ts";

export interface AttachmentInfo {
  readonly filename: string;
  readonly contentType: string;
  readonly size: number;
  readonly contentId: string | null;
  readonly contentHash: string;
  /** Where it was written to, if it was. */
  readonly filePath?: string;
}

/** What people are called whose addresses stand in `to`, `cc` and `bcc`, in the same order. "" for whom the mail doesn't name. */
export interface RecipientNames {
  readonly to_names?: readonly string[] | undefined;
  readonly cc_names?: readonly string[] | undefined;
  readonly bcc_names?: readonly string[] | undefined;
}

/** A mail with its header read, its bodies and its attachments. */
export interface EmailMessage {
  /** Its Message-ID without the brackets. */
  readonly id: string;
  /** When it was sent or, where that can't be told, stored. */
  readonly date: string | null;
  readonly from: string;
  readonly to: readonly string[];
  readonly cc: readonly string[];
  readonly bcc: readonly string[];
  readonly recipientNames?: RecipientNames;
  readonly subject: string;
  readonly contentType: string;
  readonly textContent: string | null;
  readonly htmlContent: string | null;
  readonly size: number;
  readonly flags: readonly string[];
  readonly labels: readonly string[];
  /** By lower-case names. */
  readonly headers: Readonly<Record<string, readonly string[]>>;
  readonly hasAttachments: boolean;
  readonly attachments: readonly AttachmentInfo[];
  readonly returnPath: string;
  readonly messageId: string;
  readonly inReplyTo: string | null;
  readonly references: readonly string[];
  readonly sourceByteRange: SourceByteRange;
  readonly rawContent?: string;
  /** Why only the header of a damaged message is there. */
  readonly parseWarnings?: readonly string[];
}
