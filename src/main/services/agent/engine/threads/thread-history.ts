/*
 * Reads stored conversations back for the window, page by page, and answers smaller questions
 * about a single answer. A page joins messages with the parts of their runs, which share an
 * execution id, and with the sources they cite. Where a question has no answer message, the
 * journal and the parts decide whether an empty answer is put after it. A page that can't be read
 * is logged and returned as failed, while errors of the other lookups reach the caller.
 */
import type { GetHistoryRequest } from "../../../../../../shared/agent/agent-requests.ts";
import type { HistoryMessage, ThreadHistoryPage } from "../../../../../../shared/agent/agent-threads.ts";
import { answerIdOf, unfinishedAnswerIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import type { TurnPart } from "../../../../../../shared/agent/turn-parts.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { unescapeVaultTexts } from "../../../vault-query/tool-results/escape-vault-texts.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import type { EngineStores } from "../engine-stores.ts";
import { findAnswerSources } from "../turns/find-answer-sources.ts";
import type { ThreadSummaries } from "./thread-summaries.ts";
import { toHistoryMessage } from "./to-history-message.ts";
import { toMilliseconds } from "./to-milliseconds.ts";

/**
 * Holds for requests that name no limit.
 */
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
      // The await is needed: without it, a rejected promise would leave the method past the catch.
      return await this.#read(request);
    } catch (error) {
      this.#logger.error("Failed to get history", { error });
      return { messages: [], total: 0, hasMore: false, hasFailed: true };
    }
  }

  /** What the tools of an answer gave back, by the ids of their calls. */
  async getToolResults(executionId: string): Promise<Readonly<Record<string, unknown>>> {
    // The steps of a run are joined into one record. Should a call id occur twice, the later
    // result wins, and a run without steps gives an empty record.
    const steps = await this.#stores.stepJournalStore.getSteps(executionId);
    const results = steps.flatMap(({ toolResults }) => toolResults);
    return Object.fromEntries(
      results.map(({ toolCallId, result }) => [toolCallId, unescapeVaultTexts(result)]),
    );
  }

  /** What an answer cites, by the handles in its text. */
  async getSources(threadId: string, executionId: string): Promise<HistoryMessage["sources"]> {
    const answer = await this.#stores.messageStore.getMessage(threadId, answerIdOf(executionId));
    // No parts are needed to find sources, so an empty map does. Undefined also comes back when
    // the answer isn't stored.
    return answer ? (await this.#show(answer, new Map())).sources : undefined;
  }

  /** The words of a finished answer. */
  async findAnswer(threadId: string, executionId: string): Promise<string | undefined> {
    const answer = await this.#stores.messageStore.getMessage(threadId, answerIdOf(executionId));
    return answer ? messageContentToText(answer.content) : undefined;
  }

  async #read({ threadId, limit = PAGE_SIZE, before }: GetHistoryRequest): Promise<ThreadHistoryPage> {
    const { threadManager, messageStore } = this.#stores;
    const thread = await threadManager.get(threadId);
    // Three cases follow: undefined asks for the newest messages, a message for those before it,
    // and null, for an id that isn't found, gives an empty page rather than the newest one.
    const end = before === undefined ? undefined : await messageStore.getMessage(threadId, before);
    // One more than is shown tells whether there are any.
    const found =
      end === null
        ? []
        : await messageStore.getMessages(threadId, { limit: limit + 1, ...(end && { before: end }) });
    // Keeps the end of the list, where the newest messages are. With a limit of 50 and 51 found,
    // the first is dropped and hasMore is true; with 50 found, nothing is dropped and it is false.
    const messages = found.slice(-limit);
    const parts = await this.#readParts(threadId, messages);
    // The message that bounds the page counts too. If it is the answer to the last question shown
    // here, that question would otherwise look unanswered and get an empty answer as well.
    const answers = [...messages, end].filter((message) => message?.role === "assistant");
    const answered = new Set(answers.map((message) => message?.executionId));
    const shown = messages.map(async (message) => {
      const isOpen = message.role === "user" && !answered.has(message.executionId);
      const wordless = isOpen && (await this.#findWordlessAnswer(message, parts));
      return [await this.#show(message, parts), ...(wordless ? [wordless] : [])];
    });
    // An added answer stands right after its question, so a page can hold more messages than its
    // limit. The total counts stored messages and leaves such answers out.
    return {
      messages: (await Promise.all(shown)).flat(),
      total: await messageStore.getMessageCount(threadId),
      hasMore: found.length > limit,
      ...(thread && { thread: await this.#summaries.describe(thread) }),
    };
  }

  async #show(
    message: AgentMessage,
    partsOfAnswers: ReadonlyMap<string, TurnPart[]>,
  ): Promise<HistoryMessage> {
    const sources = await findAnswerSources(message, this.#stores.stepJournalStore);
    return toHistoryMessage(message, partsOfAnswers, sources);
  }

  /**
   * Question and answer share an execution id, so the set asks for it once. Ids of questions
   * matter as well, since a wordless answer is found through them. Grouping keeps the order in
   * which the parts came.
   */
  async #readParts(
    threadId: string,
    messages: readonly AgentMessage[],
  ): Promise<ReadonlyMap<string, TurnPart[]>> {
    const executionIds = [...new Set(messages.flatMap(({ executionId }) => executionId ?? []))];
    const parts = await this.#stores.messagePartsStore.getOrderedParts(threadId, executionIds);
    return Map.groupBy(parts, ({ executionId }) => executionId);
  }

  /** An answer that ended before its first word has no message, but may have done something. */
  async #findWordlessAnswer(
    { threadId, executionId, createdAt }: AgentMessage,
    partsOfAnswers: ReadonlyMap<string, TurnPart[]>,
  ): Promise<HistoryMessage | undefined> {
    if (!executionId) return undefined;
    const parts = partsOfAnswers.get(executionId);
    // The journal is asked only if there are no parts. Without parts, a cancelled run alone is
    // worth showing; for other outcomes the question stays alone.
    const run = parts ? null : await this.#stores.stepJournalStore.getRun(executionId);
    if (!parts && run?.outcome !== "cancelled") return undefined;
    // One millisecond later than the question, so that sorting by time keeps the answer behind it:
    // 1000 becomes 1001.
    const timestamp = toMilliseconds(createdAt) + 1;
    const answer = { role: "assistant", type: "text", content: "", timestamp } as const;
    return { ...answer, id: unfinishedAnswerIdOf(executionId), threadId, executionId, parts: parts ?? [] };
  }
}
