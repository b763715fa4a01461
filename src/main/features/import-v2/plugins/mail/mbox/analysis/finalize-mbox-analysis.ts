/*
 * Turns the running counts of one archive into its finished analysis. Counts are taken over as
 * they are, while figures that need every mail, such as distinct senders, largest tallies, day
 * span and distribution stats, are worked out here. It has to run after the last mail was counted.
 */
import { computeDistributionStats } from "../../../../shared/distribution-stats.ts";
import type { MboxAccumulator } from "./mbox-accumulator.ts";
import type { MboxSourceAnalysis } from "./mbox-source-analysis.ts";
import {
  countDays,
  describeThreadSizes,
  keepLargest,
  TOP_SENDERS,
  TOP_X_HEADERS,
} from "./summarize-facets.ts";

export interface ArchiveFileFacts {
  readonly fileName: string;
  readonly fileSizeBytes: number;
  readonly format: string;
}

export function finalizeMboxAnalysis(
  { emailCount, dataQuality, ...accumulator }: MboxAccumulator,
  { fileName, fileSizeBytes, format }: ArchiveFileFacts,
): MboxSourceAnalysis {
  const { temporal, contentStructure, mimeAttachments } = accumulator;
  // Taking these tallies out by name keeps them out of the rests that are spread below. Only what
  // is derived from them gets into the result, except `mailerCounts`, which goes in whole under
  // another name.
  const { threadCounts, ...threading } = accumulator.threading;
  const { senderCounts, ...participants } = accumulator.participants;
  const { xHeaderCounts, mailerCounts, ...headers } = accumulator.headers;
  // The spreads are shallow, so lists and tallies are shared with the accumulator. Counting
  // further mails into it would change this analysis too.
  return {
    version: 1,
    totalEmails: emailCount,
    export: { fileCount: 1, totalFileSizeBytes: fileSizeBytes, format, fileName },
    temporal: { ...temporal, dateSpanDays: countDays(temporal) },
    threading: {
      ...threading,
      ...describeThreadSizes(Object.values(threadCounts)),
      referenceCountStats: computeDistributionStats(threading.perEmailReferenceCounts),
    },
    participants: {
      ...participants,
      uniqueSenderCount: Object.keys(senderCounts).length,
      uniqueDomainCount: Object.keys(participants.byDomain).length,
      topSenders: keepLargest(senderCounts, TOP_SENDERS),
      recipientCountStats: computeDistributionStats(participants.perEmailRecipientCounts),
    },
    contentStructure: {
      ...contentStructure,
      bodySizeStats: computeDistributionStats(contentStructure.perEmailBodySizes),
      subjectLengthStats: computeDistributionStats(contentStructure.perEmailSubjectLengths),
    },
    mimeAttachments: {
      ...mimeAttachments,
      attachmentSizeStats: computeDistributionStats(mimeAttachments.perAttachmentSizes),
    },
    headers: {
      ...headers,
      topXHeaders: keepLargest(xHeaderCounts, TOP_X_HEADERS),
      mailerDistribution: mailerCounts,
    },
    dataQuality,
  };
}
