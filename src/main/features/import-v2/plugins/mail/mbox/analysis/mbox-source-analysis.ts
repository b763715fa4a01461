/*
 * Describes the analysis of a mail archive as plain data, one facet for each side of it. Most
 * figures are numbers of mails, and tallies map a name to its count. Lists with one entry per
 * mail, thread or attachment stand beside the stats made from them, since stats alone don't give
 * back the single values.
 */
import type { DistributionStats } from "../../../../shared/distribution-stats.ts";
import type { Tally } from "../../../ai-conversations/tally.ts";

/**
 * A single archive has a `fileCount` of 1. Merging adds up counts and sizes and joins the names
 * with commas.
 */
export interface ExportFacts {
  fileCount: number;
  totalFileSizeBytes: number;
  format: string;
  fileName: string;
}

export interface TemporalFacet {
  /** ISO texts, which sort by time. */
  earliestDate?: string | undefined;
  /**
   * Both dates are missing when no mail had one that could be read.
   */
  latestDate?: string | undefined;
  dateSpanDays: number;
  emailsByYear: Tally;
  emailsByMonth: Tally;
  missingDateCount: number;
  malformedDateCount: number;
}

export interface ThreadingFacet {
  withInReplyTo: number;
  withReferences: number;
  withGmailThreadId: number;
  uniqueThreadIds: number;
  /**
   * Threads by size: "1-10": 2 stands for two threads of one to ten mails.
   */
  threadSizeDistribution: Tally;
  perThreadMessageCounts: number[];
  threadSizeStats: DistributionStats;
  referenceCountStats: DistributionStats;
  perEmailReferenceCounts: number[];
}

export interface ParticipantsFacet {
  uniqueSenderCount: number;
  uniqueDomainCount: number;
  /**
   * Only the largest, so the number of senders can't be read from it.
   */
  topSenders: Tally;
  byDomain: Tally;
  withCc: number;
  withBcc: number;
  recipientCountStats: DistributionStats;
  perEmailRecipientCounts: number[];
}

export interface ContentStructureFacet {
  topLevelContentTypes: Tally;
  /**
   * Filled from multipart mails only.
   */
  mimePartTypes: Tally;
  transferEncodings: Tally;
  charsets: Tally;
  bodySizeStats: DistributionStats;
  perEmailBodySizes: number[];
  subjectLengthStats: DistributionStats;
  perEmailSubjectLengths: number[];
  withHtmlContent: number;
  withTextContent: number;
  withBothContentTypes: number;
}

export interface MimeAttachmentsFacet {
  emailsWithAttachments: number;
  totalAttachmentCount: number;
  byMimeType: Tally;
  byExtension: Tally;
  totalAttachmentBytes: number;
  attachmentSizeStats: DistributionStats;
  /**
   * One entry for each attachment, so mails without any leave no 0.
   */
  perAttachmentSizes: number[];
  withInlineAttachments: number;
}

export interface HeadersFacet {
  mailingListCount: number;
  withListId: number;
  withReplyTo: number;
  topXHeaders: Tally;
  withDkim: number;
  withSpf: number;
  mailerDistribution: Tally;
  withPriority: number;
}

export interface DataQualityFacet {
  /**
   * This and the next repeat the counts of the temporal facet.
   */
  missingDateCount: number;
  malformedDateCount: number;
  missingSubjectCount: number;
  missingFromCount: number;
  missingMessageIdCount: number;
  emptyBodyCount: number;
  parseErrorCount: number;
  nonUtf8CharsetCount: number;
  nonUtf8Charsets: Tally;
}

/** What a mail archive holds, whatever an import made of it. */
export interface MboxSourceAnalysis {
  version: 1;
  totalEmails: number;
  export: ExportFacts;
  temporal: TemporalFacet;
  threading: ThreadingFacet;
  participants: ParticipantsFacet;
  contentStructure: ContentStructureFacet;
  mimeAttachments: MimeAttachmentsFacet;
  headers: HeadersFacet;
  dataQuality: DataQualityFacet;
}
