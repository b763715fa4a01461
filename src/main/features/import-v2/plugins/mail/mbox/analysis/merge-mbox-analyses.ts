import { computeDistributionStats } from "../../../../shared/distribution-stats.ts";
import { addCounts } from "../../../ai-conversations/tally.ts";
import type {
  ContentStructureFacet,
  DataQualityFacet,
  ExportFacts,
  HeadersFacet,
  MboxSourceAnalysis,
  MimeAttachmentsFacet,
  ParticipantsFacet,
  TemporalFacet,
  ThreadingFacet,
} from "./mbox-source-analysis.ts";
import {
  countDays,
  describeThreadSizes,
  keepLargest,
  TOP_SENDERS,
  TOP_X_HEADERS,
} from "./summarize-facets.ts";

/** Describes several archives as one. */
export function mergeMboxAnalyses(analyses: readonly MboxSourceAnalysis[]): MboxSourceAnalysis {
  if (analyses.length === 0) throw new Error("mergeMboxAnalyses: at least one analysis is required");
  return analyses.reduce((left, right) => ({
    version: 1,
    totalEmails: left.totalEmails + right.totalEmails,
    export: mergeExport(left.export, right.export),
    temporal: mergeTemporal(left.temporal, right.temporal),
    threading: mergeThreading(left.threading, right.threading),
    participants: mergeParticipants(left.participants, right.participants),
    contentStructure: mergeContentStructure(left.contentStructure, right.contentStructure),
    mimeAttachments: mergeMimeAttachments(left.mimeAttachments, right.mimeAttachments),
    headers: mergeHeaders(left.headers, right.headers),
    dataQuality: mergeDataQuality(left.dataQuality, right.dataQuality),
  }));
}

function mergeExport(left: ExportFacts, right: ExportFacts): ExportFacts {
  return {
    fileCount: left.fileCount + right.fileCount,
    totalFileSizeBytes: left.totalFileSizeBytes + right.totalFileSizeBytes,
    format: left.format === right.format ? left.format : "mixed",
    fileName: `${left.fileName}, ${right.fileName}`,
  };
}

export function mergeTemporal(left: TemporalFacet, right: TemporalFacet): TemporalFacet {
  const datesOf = (name: "earliestDate" | "latestDate") =>
    [left[name], right[name]].filter((date) => date !== undefined).sort();
  const span = { earliestDate: datesOf("earliestDate")[0], latestDate: datesOf("latestDate").at(-1) };
  return { ...addCounts(left, right), ...span, dateSpanDays: countDays(span) };
}

export function mergeThreading(left: ThreadingFacet, right: ThreadingFacet): ThreadingFacet {
  const perEmailReferenceCounts = [...left.perEmailReferenceCounts, ...right.perEmailReferenceCounts];
  return {
    ...addCounts(left, right),
    ...describeThreadSizes([...left.perThreadMessageCounts, ...right.perThreadMessageCounts]),
    perEmailReferenceCounts,
    referenceCountStats: computeDistributionStats(perEmailReferenceCounts),
  };
}

export function mergeParticipants(left: ParticipantsFacet, right: ParticipantsFacet): ParticipantsFacet {
  const sums = addCounts(left, right);
  const perEmailRecipientCounts = [...left.perEmailRecipientCounts, ...right.perEmailRecipientCounts];
  return {
    ...sums,
    uniqueSenderCount: Object.keys(sums.topSenders).length,
    uniqueDomainCount: Object.keys(sums.byDomain).length,
    topSenders: keepLargest(sums.topSenders, TOP_SENDERS),
    perEmailRecipientCounts,
    recipientCountStats: computeDistributionStats(perEmailRecipientCounts),
  };
}

export function mergeContentStructure(
  left: ContentStructureFacet,
  right: ContentStructureFacet,
): ContentStructureFacet {
  const perEmailBodySizes = [...left.perEmailBodySizes, ...right.perEmailBodySizes];
  const perEmailSubjectLengths = [...left.perEmailSubjectLengths, ...right.perEmailSubjectLengths];
  return {
    ...addCounts(left, right),
    perEmailBodySizes,
    bodySizeStats: computeDistributionStats(perEmailBodySizes),
    perEmailSubjectLengths,
    subjectLengthStats: computeDistributionStats(perEmailSubjectLengths),
  };
}

export function mergeMimeAttachments(
  left: MimeAttachmentsFacet,
  right: MimeAttachmentsFacet,
): MimeAttachmentsFacet {
  const perAttachmentSizes = [...left.perAttachmentSizes, ...right.perAttachmentSizes];
  return {
    ...addCounts(left, right),
    perAttachmentSizes,
    attachmentSizeStats: computeDistributionStats(perAttachmentSizes),
  };
}

export function mergeHeaders(left: HeadersFacet, right: HeadersFacet): HeadersFacet {
  const sums = addCounts(left, right);
  return { ...sums, topXHeaders: keepLargest(sums.topXHeaders, TOP_X_HEADERS) };
}

export function mergeDataQuality(left: DataQualityFacet, right: DataQualityFacet): DataQualityFacet {
  return addCounts(left, right);
}
