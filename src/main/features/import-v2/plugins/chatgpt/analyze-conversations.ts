/*
 * Gathers statistics about a ChatGPT export: times, roles, models, tools, attachments, reasoning,
 * citations and gaps in the data. One analysis object starts with zeros and is passed to the
 * `note…` functions, which add each conversation and its messages to it in place. Figures that
 * need the whole picture, such as the span of days, the message statistics and the tool
 * categories, are worked out after the last conversation. Facts about the files themselves come
 * from the options and are set at the start.
 */
import { describeMessageCounts } from "../ai-conversations/describe-message-counts.ts";
import { countUp } from "../ai-conversations/tally.ts";
import { dateSpanDays, mergeTimeBounds } from "../ai-conversations/time-bounds.ts";
import { categorizeTools } from "../ai-conversations/tool-categories.ts";
import type { ChatGptConversation, ChatGptMessage, ExportManifest, UserRecord } from "./export-records.ts";
import { objectPartsOf } from "./message-parts.ts";
import type { ChatGptSourceAnalysis, FileCounts, ManifestFiles } from "./source-analysis.ts";
import { categoryOfTool } from "./tool-categories.ts";

export interface AnalysisOptions {
  readonly fileSizeBytes: number;
  readonly manifest?: ExportManifest;
  readonly userData?: UserRecord;
}

/**
 * Typed as unknown so that `includes` accepts whatever value a message holds, undefined too.
 */
const INCOMPLETE_STATUSES: readonly unknown[] = ["in_progress", "finished_partial_completion"];
const REASONING_STATUSES: readonly unknown[] = ["is_reasoning", "reasoning_ended"];
const REASONING_CONTENTS: readonly unknown[] = ["thoughts", "reasoning_recap"];

/** Takes the conversations one by one, so they need not fit into memory. */
export async function analyzeChatGptConversations(
  conversations: AsyncIterable<ChatGptConversation> | Iterable<ChatGptConversation>,
  options: AnalysisOptions,
): Promise<ChatGptSourceAnalysis> {
  const analysis = startAnalysis(options);
  // `for await` takes plain iterables as well as async ones. A conversation is fully counted
  // before the next is asked for, and an error from the source rejects the whole analysis.
  for await (const conversation of conversations) noteConversation(analysis, conversation);

  const { temporal, conversationStructure, toolUsage } = analysis;
  temporal.dateSpanDays = dateSpanDays(temporal);
  // Overwrites the figures for an empty list that were set at the start. The list of counts has to
  // be kept until now, as a median can't be built up from running totals.
  Object.assign(
    conversationStructure,
    describeMessageCounts(conversationStructure.perConversationMessageCounts),
  );
  toolUsage.toolCategories = categorizeTools(toolUsage.toolCounts, categoryOfTool);
  return analysis;
}

function startAnalysis({ fileSizeBytes, manifest, userData }: AnalysisOptions): ChatGptSourceAnalysis {
  // Stays undefined without a manifest; the totals then become 0 and the optional keys are left
  // out.
  const manifestFiles = manifest && describeManifestFiles(manifest);
  return {
    version: 1,
    totalConversations: 0,
    totalMessages: 0,
    totalMappingNodes: 0,
    export: {
      shardCount: 1,
      totalFileSizeBytes: fileSizeBytes,
      hasManifest: !!manifest,
      hasUserData: !!userData,
      manifestFileCount: manifestFiles?.totalCount ?? 0,
      manifestTotalBytes: manifestFiles?.totalBytes ?? 0,
      ...(manifest && { exportManifestVersion: manifest.version }),
    },
    temporal: {
      dateSpanDays: 0,
      conversationsByYear: {},
      conversationsByMonth: {},
      missingCreateTimeCount: 0,
      missingUpdateTimeCount: 0,
    },
    conversationStructure: {
      ...describeMessageCounts([]),
      nullMessageNodeCount: 0,
      maxBranchFactor: 0,
      perConversationMessageCounts: [],
    },
    roleDistribution: { byRole: {}, toolAuthorNames: {} },
    modelUsage: {
      conversationDefaultModels: {},
      messageModels: {},
      customGptCount: 0,
      conversationTemplateIds: {},
    },
    contentTypes: { messageContentTypes: {}, contentPartTypes: {} },
    toolUsage: { toolCounts: {}, toolCategories: {} },
    resources: {
      ...(manifestFiles && { manifestFiles }),
      contentPartRefs: {
        imageAssetPointerCount: 0,
        audioAssetPointerCount: 0,
        audioTranscriptionCount: 0,
        realtimeAudioVideoCount: 0,
      },
    },
    reasoning: {
      reasoningMessageCount: 0,
      reasoningEndedCount: 0,
      thoughtsContentCount: 0,
      reasoningRecapCount: 0,
      conversationsWithReasoning: 0,
    },
    searchCitations: {
      messagesWithCitations: 0,
      messagesWithSearchResults: 0,
      messagesWithContentReferences: 0,
      totalCitationEntries: 0,
      webpageCitationCount: 0,
    },
    dataQuality: {
      messageStatuses: {},
      missingMessageTimestampCount: 0,
      emptyConversationCount: 0,
      incompleteMessageCount: 0,
    },
    conversationMetadata: {
      archivedCount: 0,
      starredCount: 0,
      doNotRememberCount: 0,
      memoryScopes: {},
      withVoiceConfig: 0,
      sharedConversationCount: 0,
    },
  };
}

function describeManifestFiles({ export_files }: ExportManifest): ManifestFiles {
  const files: ManifestFiles = { totalCount: 0, totalBytes: 0, byExtension: {}, byDirectory: {} };
  // A manifest without a file list gives totals of 0.
  for (const { path, size_bytes } of export_files ?? []) {
    files.totalCount += 1;
    files.totalBytes += size_bytes;
    // The greedy group splits at the last slash: "user-1/cat.PNG" gives "user-1" and "cat.PNG",
    // and "a/b/c.json" gives "a/b". A path without a slash goes under ".".
    const [, directory = ".", name = ""] = /^(?:(.*)\/)?(.*)$/s.exec(path) ?? [];
    // Needs a character before the dot, so ".gitignore" has no extension and is counted under the
    // empty key. "cat.PNG" gives "png", and of "a.tar.gz" only "gz" is kept.
    const extension = /.\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? "";
    for (const [counts, key] of [
      [files.byExtension, extension],
      [files.byDirectory, directory],
    ] as const) {
      // Paths come from the export, so a key may be called "constructor". Asking for own keys
      // keeps the inherited function of that name from being taken for a count.
      const known: FileCounts = Object.hasOwn(counts, key) ? counts[key]! : { count: 0, bytes: 0 };
      counts[key] = { count: known.count + 1, bytes: known.bytes + size_bytes };
    }
  }
  return files;
}

function noteConversation(analysis: ChatGptSourceAnalysis, conversation: ChatGptConversation): void {
  const nodes = Object.values(conversation.mapping ?? {});
  // A null message becomes an empty list, which `flatMap` drops, so the later steps see real
  // messages only.
  const messages = nodes.flatMap(({ message }) => message ?? []);
  analysis.totalConversations += 1;
  analysis.totalMessages += messages.length;
  analysis.totalMappingNodes += nodes.length;

  const structure = analysis.conversationStructure;
  // Four nodes with three messages add 1.
  structure.nullMessageNodeCount += nodes.length - messages.length;
  // A conversation without messages adds a 0, so the list has one entry for each conversation.
  structure.perConversationMessageCounts.push(messages.length);
  for (const { children } of nodes) {
    // The largest number of direct replies to one node; 1 means that no conversation so far has
    // branched.
    structure.maxBranchFactor = Math.max(structure.maxBranchFactor, children.length);
  }
  if (messages.length === 0) analysis.dataQuality.emptyConversationCount += 1;
  // Adds at most 1 for a conversation, however many of its messages show reasoning.
  if (messages.some(isReasoning)) analysis.reasoning.conversationsWithReasoning += 1;

  noteTimes(analysis, conversation);
  noteConversationMetadata(analysis, conversation);
  for (const message of messages) {
    noteAuthorAndContent(analysis, message);
    noteReasoningAndCitations(analysis, message);
    noteQuality(analysis, message);
  }
}

function noteTimes({ temporal }: ChatGptSourceAnalysis, conversation: ChatGptConversation): void {
  const created = toIsoTime(conversation.create_time);
  const updated = toIsoTime(conversation.update_time);
  if (created) {
    // ISO times start with the year and month in UTC, so "2024-01-31T00:00:00.000Z" is counted
    // under "2024" and "2024-01".
    countUp(temporal.conversationsByYear, created.slice(0, "YYYY".length));
    countUp(temporal.conversationsByMonth, created.slice(0, "YYYY-MM".length));
  } else {
    temporal.missingCreateTimeCount += 1;
  }
  if (!updated) temporal.missingUpdateTimeCount += 1;
  // One conversation is a range whose two ends are equal, so it can be merged into the bounds like
  // a whole file.
  const times = {
    earliestCreated: created,
    latestCreated: created,
    earliestUpdated: updated,
    latestUpdated: updated,
  };
  Object.assign(temporal, mergeTimeBounds(temporal, times));
}

/**
 * Takes seconds: 1706659200 gives "2024-01-31T00:00:00.000Z". Null, undefined and 0 all become NaN
 * and so undefined, as does a number beyond the range of `Date`, for which `toISOString` would
 * throw.
 */
function toIsoTime(seconds: number | null | undefined): string | undefined {
  const time = new Date((seconds || Number.NaN) * 1000);
  return Number.isNaN(time.getTime()) ? undefined : time.toISOString();
}

function noteConversationMetadata(
  { modelUsage, conversationMetadata }: ChatGptSourceAnalysis,
  conversation: ChatGptConversation,
): void {
  countUp(modelUsage.conversationDefaultModels, conversation.default_model_slug);
  countUp(modelUsage.conversationTemplateIds, conversation.conversation_template_id);
  countUp(conversationMetadata.memoryScopes, conversation.memory_scope);
  // `Number` turns the comparison into 1 or 0. The flags below are compared with `true`, so null
  // or a missing field adds nothing.
  modelUsage.customGptCount += Number(conversation.gizmo_type === "gpt");
  conversationMetadata.archivedCount += Number(conversation.is_archived === true);
  conversationMetadata.starredCount += Number(conversation.is_starred === true);
  conversationMetadata.doNotRememberCount += Number(conversation.is_do_not_remember === true);
  conversationMetadata.withVoiceConfig += Number(!!conversation.voice);
}

function noteAuthorAndContent(analysis: ChatGptSourceAnalysis, message: ChatGptMessage): void {
  const { author, content, metadata } = message;
  const { contentPartRefs } = analysis.resources;
  countUp(analysis.roleDistribution.byRole, author.role);
  // Names are noted for any role, but the tool counts take only messages of the role "tool", with
  // "unknown" for one without a name. The two can therefore differ.
  countUp(analysis.roleDistribution.toolAuthorNames, author.name);
  if (author.role === "tool") countUp(analysis.toolUsage.toolCounts, author.name || "unknown");
  countUp(analysis.modelUsage.messageModels, metadata.model_slug);
  countUp(analysis.contentTypes.messageContentTypes, content.content_type);
  // Plain text parts have no type, so only objects are looked at. Each one counts under its type,
  // and the four known kinds also have totals of their own.
  for (const { content_type: type } of objectPartsOf(content.parts)) {
    countUp(analysis.contentTypes.contentPartTypes, type);
    contentPartRefs.imageAssetPointerCount += Number(type === "image_asset_pointer");
    contentPartRefs.audioAssetPointerCount += Number(type === "audio_asset_pointer");
    contentPartRefs.audioTranscriptionCount += Number(type === "audio_transcription");
    contentPartRefs.realtimeAudioVideoCount += Number(type === "real_time_user_audio_video_asset_pointer");
  }
}

function noteReasoningAndCitations(
  { reasoning, searchCitations }: ChatGptSourceAnalysis,
  { content, metadata }: ChatGptMessage,
): void {
  // Status and content type are counted apart, so one message can raise two of these numbers.
  reasoning.reasoningMessageCount += Number(metadata.reasoning_status === "is_reasoning");
  reasoning.reasoningEndedCount += Number(metadata.reasoning_status === "reasoning_ended");
  reasoning.thoughtsContentCount += Number(content.content_type === "thoughts");
  reasoning.reasoningRecapCount += Number(content.content_type === "reasoning_recap");
  const citations = metadata.citations ?? [];
  // One message with two citations adds 1 here and 2 to the entries below.
  searchCitations.messagesWithCitations += Number(citations.length > 0);
  searchCitations.totalCitationEntries += citations.length;
  searchCitations.webpageCitationCount += citations.filter(
    (each) => each.metadata?.type === "webpage",
  ).length;
  // An empty list counts as no search results, just like a missing one.
  searchCitations.messagesWithSearchResults += Number(!!metadata.search_result_groups?.length);
  searchCitations.messagesWithContentReferences += Number(!!metadata.content_references?.length);
}

/**
 * Either sign is enough: a "thoughts" message without a reasoning status still marks its
 * conversation.
 */
function isReasoning({ content, metadata }: ChatGptMessage): boolean {
  return (
    REASONING_STATUSES.includes(metadata.reasoning_status) ||
    REASONING_CONTENTS.includes(content.content_type)
  );
}

function noteQuality({ dataQuality }: ChatGptSourceAnalysis, { status, create_time }: ChatGptMessage): void {
  countUp(dataQuality.messageStatuses, status || "unknown");
  // Unlike in `toIsoTime`, a time of 0 is not missing here.
  dataQuality.missingMessageTimestampCount += Number(create_time === null || create_time === undefined);
  // An unfinished message is counted under its own status as well, so this number overlaps with
  // `messageStatuses`.
  dataQuality.incompleteMessageCount += Number(INCOMPLETE_STATUSES.includes(status));
}
