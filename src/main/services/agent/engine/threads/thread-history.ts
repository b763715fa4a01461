import type { GetHistoryRequest } from "../../../../../../shared/agent/agent-requests.ts";
import type { HistoryMessage, ThreadHistoryPage } from "../../../../../../shared/agent/agent-threads.ts";
import { unfinishedAnswerIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import type { TurnPart } from "../../../../../../shared/agent/turn-parts.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { CitationSidecar } from "../../../vault-query/citations/citation-sidecar.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import type { EngineStores } from "../engine-stores.ts";
import type { ThreadSummaries } from "./thread-summaries.ts";
import { toMilliseconds } from "./to-milliseconds.ts";

const PAGE_SIZE = 50;

/** Shows the window what was said in a conversation, the latest first. */
export class ThreadHistory {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine.threads");
  readonly #stores: EngineStores;
  readonly #summaries: Pick<ThreadSummaries, "describe">;

  constructor(stores: EngineStores, summaries: Pick<ThreadSummaries, "describe">) {
    this.#stores = stores;
    this.#summaries = summaries;
  }

  /** The newest messages, or those before a certain one. */
  async getHistory(request: GetHistoryRequest): Promise<ThreadHistoryPage> {
    try {
      return await this.#read(request);
    } catch (error) {
      this.#logger.error("Failed to get history", { error });
      return { messages: [], total: 0, hasMore: false, hasFailed: true };
    }
  }

  /** What the tools of an answer gave back, by the ids of their calls. */
  async getToolResults(executionId: string): Promise<Readonly<Record<string, unknown>>> {
    const steps = await this.#stores.stepJournalStore.getSteps(executionId);
    const results = steps.flatMap(({ toolResults }) => toolResults);
    return Object.fromEntries(results.map(({ toolCallId, result }) => [toolCallId, result]));
  }

  async #read({ threadId, limit = PAGE_SIZE, before }: GetHistoryRequest): Promise<ThreadHistoryPage> {
    const { threadManager, messageStore } = this.#stores;
    const thread = await threadManager.get(threadId);
    const end = before === undefined ? undefined : await messageStore.getMessage(threadId, before);
    // One more than is shown tells whether there are any.
    const found =
      end === null
        ? []
        : await messageStore.getMessages(threadId, { limit: limit + 1, ...(end && { before: end }) });
    const messages = found.slice(-limit);
    const parts = await this.#readParts(threadId, messages);
    const answered = new Set([...messages, end].flatMap((message) => listAnswered(message)));
    return {
      messages: messages.flatMap((message) => {
        const shown = toHistoryMessage(message, parts);
        return answered.has(message.executionId) ? shown : [shown, ...listWordless(shown, parts)];
      }),
      total: await messageStore.getMessageCount(threadId),
      hasMore: found.length > limit,
      ...(thread && { thread: await this.#summaries.describe(thread) }),
    };
  }

  async #readParts(
    threadId: string,
    messages: readonly AgentMessage[],
  ): Promise<ReadonlyMap<string, TurnPart[]>> {
    const executionIds = [...new Set(messages.flatMap(({ executionId }) => executionId ?? []))];
    const parts = await this.#stores.messagePartsStore.getOrderedParts(threadId, executionIds);
    return Map.groupBy(parts, ({ executionId }) => executionId);
  }
}

const listAnswered = (message: AgentMessage | null | undefined) =>
  message?.role === "assistant" ? [message.executionId] : [];

/** An answer that ended before its first word has no message, but may have done something. */
function listWordless(
  { threadId, role, timestamp, executionId = "" }: HistoryMessage,
  partsOfAnswers: ReadonlyMap<string, TurnPart[]>,
): HistoryMessage[] {
  const parts = role === "user" && partsOfAnswers.get(executionId);
  if (!parts) return [];
  const answer = { role: "assistant", type: "text", content: "", timestamp: timestamp + 1 } as const;
  return [{ ...answer, id: unfinishedAnswerIdOf(executionId), threadId, executionId, parts }];
}

function toHistoryMessage(
  { id, threadId, role, content, createdAt, executionId = "", attachments, ...sidecars }: AgentMessage,
  partsOfAnswers: ReadonlyMap<string, TurnPart[]>,
): HistoryMessage {
  const { ir, promptProjection } = sidecars;
  const parts = role === "assistant" && partsOfAnswers.get(executionId);
  return {
    ...{ id, threadId, role, type: "text", content, timestamp: toMilliseconds(createdAt) },
    ...(executionId && { executionId }),
    ...(attachments && { attachments }),
    ...(ir && { ir }),
    ...(parts && { parts }),
    ...(promptProjection && { sources: listCitedBlocks(promptProjection, content) }),
  };
}

/** A run may have read many more. Those cited together, as in "[S1, S2]", count as well. */
function listCitedBlocks({ citationMap }: CitationSidecar, content: unknown): HistoryMessage["sources"] {
  const written = new Set(JSON.stringify(content)?.match(/\w+/g));
  const cited = Object.entries(citationMap).filter(([handle]) => written.has(handle));
  return Object.fromEntries(
    cited.map(([handle, { blockId, title }]) => [handle, { blockId, ...(title !== undefined && { title }) }]),
  );
}
