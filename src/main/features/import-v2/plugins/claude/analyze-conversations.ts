import { computeDistributionStats } from "../../shared/distribution-stats.ts";
import { describeMessageCounts } from "../ai-conversations/describe-message-counts.ts";
import { countUp } from "../ai-conversations/tally.ts";
import { dateSpanDays, mergeTimeBounds } from "../ai-conversations/time-bounds.ts";
import { categorizeTools } from "../ai-conversations/tool-categories.ts";
import {
  type ClaudeAccount,
  type ClaudeConversation,
  type ClaudeMemory,
  type ClaudeProject,
  type ContentEntry,
  resultItemsOf,
} from "./export-records.ts";
import { parseTime } from "./export-time.ts";
import { readShownText } from "./read-shown-text.ts";
import type { ClaudeSourceAnalysis, MemoriesAnalysis, ProjectsAnalysis } from "./source-analysis.ts";
import { toolFamilyOf } from "./tool-families.ts";

type Listed<Item> = AsyncIterable<Item> | Iterable<Item>;

export interface AnalysisOptions {
  readonly fileSizeBytes: number;
  readonly userData?: ClaudeAccount | null;
  readonly projects?: Listed<ClaudeProject> | null;
  readonly memories?: readonly ClaudeMemory[] | null;
}

type Section<Name extends keyof ClaudeSourceAnalysis> = ClaudeSourceAnalysis[Name];

/** Takes the conversations one by one, so they need not fit into memory. */
export async function analyzeClaudeConversations(
  conversations: Listed<ClaudeConversation>,
  { fileSizeBytes, userData, projects, memories }: AnalysisOptions,
): Promise<ClaudeSourceAnalysis> {
  const analysis = startAnalysis();
  for await (const conversation of conversations) {
    analysis.totalConversations += 1;
    analysis.totalMessages += conversation.chat_messages.length;
    for (const { sender } of conversation.chat_messages) countUp(analysis.senderDistribution, sender);
    collectClaudeTemporal(analysis.temporal, conversation);
    collectClaudeConversationStructure(analysis.conversationStructure, conversation);
    collectClaudeContentTypes(analysis.contentTypes, conversation);
    collectClaudeToolUsage(analysis.toolUsage, conversation);
    collectClaudeThinking(analysis.thinking, conversation);
    collectClaudeAttachments(analysis.attachments, conversation);
    collectClaudeIntegrations(analysis.integrations, conversation);
    collectClaudeCitations(analysis.citations, conversation);
    collectClaudeDataQuality(analysis.dataQuality, conversation);
  }
  const { temporal, conversationStructure, toolUsage, thinking } = analysis;
  temporal.dateSpanDays = dateSpanDays(temporal);
  Object.assign(
    conversationStructure,
    describeMessageCounts(conversationStructure.perConversationMessageCounts),
  );
  toolUsage.toolCategories = categorizeTools(toolUsage.toolCounts, toolFamilyOf);
  for (const { tools } of Object.values(toolUsage.toolCategories)) tools.sort();
  thinking.thinkingLengthStats = computeDistributionStats(thinking.perBlockThinkingLengths);
  const projectsAnalysis = await collectClaudeProjects(projects ?? []);
  return {
    ...analysis,
    export: {
      hasUserData: !!userData,
      hasProjects: projectsAnalysis.totalProjects > 0,
      hasMemories: !!memories?.length,
      conversationFileCount: 1,
      totalFileSizeBytes: fileSizeBytes,
    },
    projects: projectsAnalysis,
    memories: collectClaudeMemories(memories ?? []),
  };
}

function startAnalysis(): Omit<ClaudeSourceAnalysis, "export" | "projects" | "memories"> {
  return {
    version: 1,
    totalConversations: 0,
    totalMessages: 0,
    temporal: { dateSpanDays: 0, conversationsByYear: {}, conversationsByMonth: {} },
    conversationStructure: {
      ...describeMessageCounts([]),
      perConversationMessageCounts: [],
      conversationsWithSummary: 0,
      conversationsWithProject: 0,
    },
    senderDistribution: {},
    contentTypes: { topLevelTypes: {}, nestedTypes: {}, totalTopLevelBlocks: 0, totalNestedBlocks: 0 },
    toolUsage: {
      toolCounts: {},
      toolCategories: {},
      totalToolUseBlocks: 0,
      totalToolResultBlocks: 0,
      toolErrorCount: 0,
    },
    thinking: {
      thinkingBlockCount: 0,
      conversationsWithThinking: 0,
      thinkingLengthStats: computeDistributionStats([]),
      perBlockThinkingLengths: [],
      cutOffCount: 0,
      totalThinkingChars: 0,
    },
    attachments: {
      messagesWithAttachments: 0,
      messagesWithFiles: 0,
      totalAttachmentCount: 0,
      totalFileCount: 0,
      attachmentsByType: {},
      filesByType: {},
      totalAttachmentBytes: 0,
      totalFileBytes: 0,
    },
    integrations: { integrationCounts: {}, conversationsWithIntegrations: 0 },
    citations: {
      messagesWithCitations: 0,
      totalCitationEntries: 0,
      citationTypes: {},
      knowledgeBlockCount: 0,
      ragReferenceCount: 0,
    },
    dataQuality: {
      emptyConversationCount: 0,
      messagesWithEmptyContent: 0,
      toolErrorCount: 0,
      voiceNoteCount: 0,
      tokenBudgetCount: 0,
    },
  };
}

function collectClaudeTemporal(temporal: Section<"temporal">, conversation: ClaudeConversation): void {
  const created = parseTime(conversation.created_at)?.toISOString();
  const updated = parseTime(conversation.updated_at)?.toISOString();
  countUp(temporal.conversationsByYear, created?.slice(0, "YYYY".length));
  countUp(temporal.conversationsByMonth, created?.slice(0, "YYYY-MM".length));
  const times = {
    earliestCreated: created,
    latestCreated: created,
    earliestUpdated: updated,
    latestUpdated: updated,
  };
  Object.assign(temporal, mergeTimeBounds(temporal, times));
}

function collectClaudeConversationStructure(
  structure: Section<"conversationStructure">,
  { chat_messages, summary, project }: ClaudeConversation,
): void {
  structure.perConversationMessageCounts.push(chat_messages.length);
  structure.conversationsWithSummary += Number(!!summary);
  structure.conversationsWithProject += Number(project != null);
}

function collectClaudeContentTypes(types: Section<"contentTypes">, conversation: ClaudeConversation): void {
  for (const entry of entriesIn(conversation)) {
    types.totalTopLevelBlocks += 1;
    countUp(types.topLevelTypes, entry.type);
    for (const { type } of resultItemsOf(entry)) {
      types.totalNestedBlocks += 1;
      countUp(types.nestedTypes, type);
    }
  }
}

function collectClaudeToolUsage(usage: Section<"toolUsage">, conversation: ClaudeConversation): void {
  for (const { type, name, input, is_error } of entriesIn(conversation)) {
    if (type === "tool_use") {
      // It is imported as a part of the answer.
      if (readShownText({ name, input })) continue;
      usage.totalToolUseBlocks += 1;
      countUp(usage.toolCounts, name || "unknown");
    } else if (type === "tool_result") {
      usage.totalToolResultBlocks += 1;
      usage.toolErrorCount += Number(is_error === true);
    }
  }
}

function collectClaudeThinking(thinking: Section<"thinking">, conversation: ClaudeConversation): void {
  const thoughts = entriesIn(conversation).filter(({ type }) => type === "thinking");
  thinking.conversationsWithThinking += Number(thoughts.length > 0);
  for (const { thinking: text, cut_off } of thoughts) {
    const length = text?.length ?? 0;
    thinking.thinkingBlockCount += 1;
    thinking.totalThinkingChars += length;
    thinking.perBlockThinkingLengths.push(length);
    thinking.cutOffCount += Number(cut_off === true);
  }
}

function collectClaudeAttachments(
  counts: Section<"attachments">,
  { chat_messages }: ClaudeConversation,
): void {
  for (const { attachments, files } of chat_messages) {
    counts.messagesWithAttachments += Number(!!attachments?.length);
    counts.messagesWithFiles += Number(!!files?.length);
    for (const { file_type, file_size } of attachments ?? []) {
      counts.totalAttachmentCount += 1;
      counts.totalAttachmentBytes += file_size ?? 0;
      countUp(counts.attachmentsByType, file_type || "unknown");
    }
    for (const { file_type, file_size } of files ?? []) {
      counts.totalFileCount += 1;
      counts.totalFileBytes += file_size ?? 0;
      countUp(counts.filesByType, file_type || "unknown");
    }
  }
}

function collectClaudeIntegrations(
  integrations: Section<"integrations">,
  conversation: ClaudeConversation,
): void {
  const names = entriesIn(conversation).flatMap(({ type, integration_name }) =>
    (type === "tool_use" || type === "tool_result") && integration_name ? [integration_name] : [],
  );
  integrations.conversationsWithIntegrations += Number(names.length > 0);
  for (const name of names) countUp(integrations.integrationCounts, name);
}

function collectClaudeCitations(counts: Section<"citations">, conversation: ClaudeConversation): void {
  for (const entry of entriesIn(conversation)) {
    const citations = (entry.type === "text" && entry.citations) || [];
    counts.messagesWithCitations += Number(citations.length > 0);
    counts.totalCitationEntries += citations.length;
    for (const { details } of citations) countUp(counts.citationTypes, details?.type);
    for (const { type } of resultItemsOf(entry)) {
      counts.knowledgeBlockCount += Number(type === "knowledge");
      counts.ragReferenceCount += Number(type === "rag_reference");
    }
  }
}

function collectClaudeDataQuality(quality: Section<"dataQuality">, conversation: ClaudeConversation): void {
  const { chat_messages } = conversation;
  quality.emptyConversationCount += Number(chat_messages.length === 0);
  quality.messagesWithEmptyContent += chat_messages.filter(({ content }) => !content?.length).length;
  for (const { type, is_error } of entriesIn(conversation)) {
    quality.toolErrorCount += Number(type === "tool_result" && is_error === true);
    quality.voiceNoteCount += Number(type === "voice_note");
    quality.tokenBudgetCount += Number(type === "token_budget");
  }
}

export async function collectClaudeProjects(projects: Listed<ClaudeProject>): Promise<ProjectsAnalysis> {
  const perProjectDocCounts: number[] = [];
  const counts = {
    starterProjectCount: 0,
    privateProjectCount: 0,
    projectsWithPromptTemplate: 0,
    archivedProjectCount: 0,
  };
  for await (const project of projects) {
    perProjectDocCounts.push(project.docs?.length ?? 0);
    counts.starterProjectCount += Number(project.is_starter_project === true);
    counts.privateProjectCount += Number(project.is_private === true);
    counts.projectsWithPromptTemplate += Number(!!project.prompt_template);
    counts.archivedProjectCount += Number(project.archived_at != null);
  }
  return {
    ...counts,
    totalProjects: perProjectDocCounts.length,
    totalDocuments: perProjectDocCounts.reduce((sum, count) => sum + count, 0),
    docsPerProjectStats: computeDistributionStats(perProjectDocCounts),
    perProjectDocCounts,
  };
}

export function collectClaudeMemories([memory]: readonly ClaudeMemory[]): MemoriesAnalysis {
  const length = memory?.conversations_memory?.length ?? 0;
  return {
    hasConversationMemory: length > 0,
    conversationMemoryLength: length,
    projectMemoryCount: Object.keys(memory?.project_memories ?? {}).length,
  };
}

const entriesIn = ({ chat_messages }: ClaudeConversation): ContentEntry[] =>
  chat_messages.flatMap(({ content }) => content ?? []);
