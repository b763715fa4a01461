import { z } from "zod";
import { sourceRangeIneligibleReason } from "../reading/source-byte-range.ts";
import type { ThreadedEmail } from "./threaded-email.ts";

const Count = z.int().nonnegative();
const Texts = z.array(z.string());

const SourceArchiveRefSchema = z.object({
  kind: z.literal("import-source-archive"),
  archiveType: z.enum(["file", "directory"]),
  directoryName: z.string().optional(),
  fileName: z.string().optional(),
});

/** The copy of the archive that is kept with an import. */
export type SourceArchiveRef = z.infer<typeof SourceArchiveRefSchema>;

const SourceByteRangeSchema = z.discriminatedUnion("status", [
  z.object({
    status: z.literal("eligible"),
    globalOrdinal: Count,
    byteOffset: Count,
    byteLength: Count,
    sha256: z.string().regex(/^[0-9a-f]{64}$/),
  }),
  z.object({
    status: z.enum([
      "ineligible-gzip",
      "ineligible-apple-mail-directory",
      "ineligible-legacy",
      "ineligible-unknown",
    ]),
    globalOrdinal: Count,
    reason: z.string(),
  }),
]);

/** What a block keeps of its mail, so that the message can be found again in the archive that last changed it. */
export const CompactEmailProvenanceSchema = z.object({
  kind: z.literal("mbox-email"),
  schemaVersion: z.literal(2),
  messageId: z.string().min(1),
  threadId: z.string(),
  messageOrdinal: Count,
  sourceArchiveRef: SourceArchiveRefSchema,
  sourceOffset: Count.nullable(),
  sourceByteRange: SourceByteRangeSchema,
  date: z.string().nullable(),
  subject: z.string(),
  participants: z.object({ from: z.string(), to: Texts, cc: Texts, bcc: Texts }),
  contentType: z.string(),
  size: Count,
  labels: Texts,
  flags: Texts,
  attachmentSummaries: z.array(
    z.object({
      filename: z.string(),
      contentType: z.string(),
      size: Count,
      contentId: z.string().nullable(),
      contentHash: z.string(),
    }),
  ),
  parseWarnings: Texts,
});

export type CompactEmailProvenance = z.infer<typeof CompactEmailProvenanceSchema>;

export function toEmailProvenance(
  email: ThreadedEmail,
  sourceArchiveRef: SourceArchiveRef,
): CompactEmailProvenance {
  const { id, threadId, threadSequence, from, to, cc, bcc } = email;
  const sourceByteRange = email.sourceByteRange ?? {
    status: "ineligible-legacy",
    globalOrdinal: threadSequence,
    reason: sourceRangeIneligibleReason("ineligible-legacy"),
  };
  return CompactEmailProvenanceSchema.parse({
    kind: "mbox-email",
    schemaVersion: 2,
    messageId: email.messageId || id,
    threadId,
    messageOrdinal: threadSequence,
    sourceArchiveRef,
    sourceOffset: sourceByteRange.status === "eligible" ? sourceByteRange.byteOffset : null,
    sourceByteRange,
    date: email.date,
    subject: email.subject,
    participants: { from, to, cc, bcc },
    contentType: email.contentType,
    size: email.size,
    labels: email.labels,
    flags: email.flags,
    attachmentSummaries: email.attachments,
    parseWarnings: email.parseWarnings ?? [],
  });
}
