/*
 * Lists the sources that aren't looked up for the turn: prompt, history, summaries, user message,
 * attachment and tools. The token numbers come from the caller's sections and aren't counted
 * again. Summaries and attachment appear only if the input has them, and the order of the list is
 * fixed.
 */
import type { ScopeAuthority } from "../../scope/build-scope-authority.ts";
import type { ContextSourceType } from "../../scope/decide-slot-state.ts";
import type { ContextAssemblyInput } from "./build-context-assembly-receipt.ts";
import {
  type AmbientCounts,
  buildAmbientSourceInventoryItem,
  type SourceInventoryItem,
} from "./source-inventory-item.ts";

/**
 * The part of the receipt's sections that is needed here; the names must stay the same in both.
 */
interface SectionTokens {
  readonly systemPromptTokens: number;
  readonly historyTokens: number;
  readonly summaryCheckpointTokens?: number;
  readonly userMessageTokens: number;
  readonly toolCatalogTokens: number;
}

/** What belongs to the run as a whole, and what the user attached to the turn. */
export function listAmbientSources(
  { promptContributions, historyMessages, totalHistoryMessages, toolNames, ...input }: ContextAssemblyInput,
  contributionCount: number,
  authority: ScopeAuthority,
  tokens: SectionTokens,
): SourceInventoryItem[] {
  const { summaryCheckpoints, attachment } = input;
  // The empty lists let the history be counted the same way when there are no checkpoints.
  const { selected, omitted } = summaryCheckpoints ?? { selected: [], omitted: [] };
  // The history holds the selected summaries too, so they are taken off: 11 messages with 1
  // summary are 10. Of a conversation of 40 messages, 30 are then trimmed.
  const messageCount = Math.max(0, historyMessages.length - selected.length);
  const toItem = (type: ContextSourceType, counts: AmbientCounts) =>
    buildAmbientSourceInventoryItem(type, authority, counts);
  // Checkpoints of which none was selected still get an item, marked as omitted, so that this
  // differs from having no checkpoints at all.
  return [
    toItem("prompt-layer", {
      totalCount: promptContributions.length,
      selectedCount: contributionCount,
      omittedCount: promptContributions.length - contributionCount,
      tokenEstimate: tokens.systemPromptTokens,
    }),
    toItem("conversation-history", {
      totalCount: totalHistoryMessages,
      selectedCount: messageCount,
      trimmedCount: Math.max(0, totalHistoryMessages - messageCount),
      tokenEstimate: tokens.historyTokens,
    }),
    ...(summaryCheckpoints
      ? [
          toItem("summary-checkpoint", {
            ...(selected.length === 0 && { status: "omitted" }),
            totalCount: selected.length + omitted.length,
            selectedCount: selected.length,
            omittedCount: omitted.length,
            tokenEstimate: tokens.summaryCheckpointTokens ?? 0,
          }),
        ]
      : []),
    toItem("current-user-message", {
      totalCount: 1,
      selectedCount: 1,
      tokenEstimate: tokens.userMessageTokens,
    }),
    ...(attachment ? [attachment] : []),
    toItem("tool-catalog", {
      totalCount: toolNames.length,
      selectedCount: toolNames.length,
      tokenEstimate: tokens.toolCatalogTokens,
    }),
  ];
}
