/*
 * Joins the analyses of several databases into one of the same shape, two at a time from left to
 * right. Plain numbers and count maps are added by a generic helper; the functions for single
 * sections then overwrite what can't be added, such as spans, ratios, averages, maxima and
 * rankings. In these objects the spread of the added counts must therefore come first. Nothing is
 * matched across databases except the top handles, so a chat found in two of them counts twice.
 */
import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import { getSizeBucket } from "../../../shared/vocabulary/size-bucket.ts";
import { averageOf, ratioOf, TOP_HANDLES_LIMIT } from "./analyze-messages.ts";
import { countBy } from "./message-counts.ts";
import type { CountMap, IMessageSourceAnalysis, TopHandle } from "./source-analysis.ts";

type Family<Name extends keyof IMessageSourceAnalysis> = IMessageSourceAnalysis[Name];

const MS_PER_DAY = 86_400_000;

export function mergeIMessageAnalyses(analyses: readonly IMessageSourceAnalysis[]): IMessageSourceAnalysis {
  // A single analysis is returned as it is, the same object and not a copy.
  const [first, ...others] = analyses;
  if (!first) throw new Error("mergeIMessageAnalyses: at least one analysis is required");
  return others.reduce(mergeTwo, first);
}

function mergeTwo(one: IMessageSourceAnalysis, other: IMessageSourceAnalysis): IMessageSourceAnalysis {
  // The version is set again because addCounts would make 2 of it. The import mode is no number,
  // so that of the first analysis stays.
  return {
    ...addCounts(one, other),
    version: 1,
    export: {
      ...addCounts(one.export, other.export),
      fileName: `${one.export.fileName}, ${other.export.fileName}`,
    },
    temporal: mergeTemporal(one.temporal, other.temporal),
    conversationStructure: mergeConversationStructure(one.conversationStructure, other.conversationStructure),
    serviceDistribution: addCounts(one.serviceDistribution, other.serviceDistribution),
    authorship: mergeAuthorship(one.authorship, other.authorship),
    messageTypes: addCounts(one.messageTypes, other.messageTypes),
    attachments: mergeAttachments(one.attachments, other.attachments),
    dataQuality: addCounts(one.dataQuality, other.dataQuality),
    imessageFeatures: addCounts(one.imessageFeatures, other.imessageFeatures),
  };
}

/** Adds the numbers of two records, and those of the count maps in them. All else is taken from the first. */
function addCounts<Counts extends object>(one: Counts, other: Counts): Counts {
  // Only the fields of the first record are visited. An optional field that just the second one
  // has would be lost, so the caller must put it back.
  const entries = Object.entries(one).map(([name, value]) => {
    const added = other[name as keyof Counts];
    if (typeof value === "number") return [name, value + Number(added)];
    return [name, isCountMap(value) && isCountMap(added) ? addMaps(value, added) : value];
  });
  return Object.fromEntries(entries) as Counts;
}

/**
 * An empty object passes too, so a map without entries can still take in those of the other.
 * Arrays must be ruled out by name, because a list of numbers would pass the last test.
 */
const isCountMap = (value: unknown): value is CountMap =>
  typeof value === "object" &&
  value !== null &&
  !Array.isArray(value) &&
  Object.values(value).every((count) => typeof count === "number");

const addMaps = (one: CountMap, other: CountMap): CountMap =>
  countBy(
    [...Object.entries(one), ...Object.entries(other)],
    ([key]) => key,
    ([, count]) => count,
  );

function mergeTemporal(one: Family<"temporal">, other: Family<"temporal">): Family<"temporal"> {
  // All times are ISO strings in UTC of the same form, so sorting them as text also sorts them by
  // time. A database without dated messages contributes none.
  const earliest = [one.earliestMessage, other.earliestMessage]
    .filter((time) => time !== undefined)
    .sort()[0];
  const latest = [one.latestMessage, other.latestMessage]
    .filter((time) => time !== undefined)
    .sort()
    .at(-1);
  const span = earliest && latest ? Date.parse(latest) - Date.parse(earliest) : 0;
  return {
    ...addCounts(one, other),
    ...(earliest && { earliestMessage: earliest }),
    ...(latest && { latestMessage: latest }),
    dateSpanDays: Math.round(span / MS_PER_DAY),
  };
}

function mergeConversationStructure(
  one: Family<"conversationStructure">,
  other: Family<"conversationStructure">,
): Family<"conversationStructure"> {
  // Median-like figures and size buckets can't be derived from two summaries, so both are computed
  // again from the joined list: [3] and [1] become [3, 1].
  const perChatMessageCounts = [...one.perChatMessageCounts, ...other.perChatMessageCounts];
  return {
    ...addCounts(one, other),
    perChatMessageCounts,
    messageCountStats: computeDistributionStats(perChatMessageCounts),
    sizeDistribution: countBy(perChatMessageCounts, getSizeBucket),
  };
}

function mergeAuthorship(one: Family<"authorship">, other: Family<"authorship">): Family<"authorship"> {
  // The ratio needs the added totals: 1 of 2 and 0 of 1 give 1 sent to 3 received, so 0.33.
  const added = addCounts(one, other);
  return {
    ...added,
    sentReceivedRatio: ratioOf(added.sentCount, added.receivedCount),
    topHandles: recomputeTopHandles(one.topHandles, other.topHandles),
    perHandleMessageCounts: [...one.perHandleMessageCounts, ...other.perHandleMessageCounts],
  };
}

export function recomputeTopHandles(one: readonly TopHandle[], other: readonly TopHandle[]): TopHandle[] {
  // Row ids differ between databases, so a handle is recognized by its address and service. The
  // same address under two services stays two entries.
  const keyOf = ({ handleId, service }: TopHandle) => `${handleId}:${service}`;
  const merged = new Map(one.map((handle) => [keyOf(handle), handle]));
  for (const handle of other) {
    const messageCount = (merged.get(keyOf(handle))?.messageCount ?? 0) + handle.messageCount;
    merged.set(keyOf(handle), { ...handle, messageCount });
  }
  return [...merged.values()].sort((a, b) => b.messageCount - a.messageCount).slice(0, TOP_HANDLES_LIMIT);
}

function mergeAttachments(one: Family<"attachments">, other: Family<"attachments">): Family<"attachments"> {
  // Files of 10 bytes in one and 20 bytes in four average 30 / 5 = 6, whereas adding the averages
  // 10 and 5 would give 15.
  const added = addCounts(one, other);
  return {
    ...added,
    avgSizeBytes: averageOf(added.totalSizeBytes, added.totalAttachments),
    maxSizeBytes: Math.max(one.maxSizeBytes, other.maxSizeBytes),
  };
}
