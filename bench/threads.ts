// A vault with two thousand conversations, one of which has twenty thousand messages. Listing the conversations, opening the
// newest page of the long one and preparing what a model is sent of it must each be done at once, and take no longer than
// with a short one.
import { rmSync } from "node:fs";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { initializeDatabaseInfrastructure } from "../src/main/database/initialize-database-infrastructure.ts";
import { SummaryCheckpointStore } from "../src/main/services/agent/memory/history/checkpoints/summary-checkpoint-store.ts";
import { ThreadHistoryHydrator } from "../src/main/services/agent/memory/history/thread-history-hydrator.ts";
import { openMemoryStores } from "../src/main/services/agent/memory/open-memory-stores.ts";
import { TurnPartsBuilder } from "../src/main/services/agent/memory/parts/turn-parts-builder.ts";
import { buildCitationMap } from "../src/main/services/vault-query/citations/citation-map.ts";
import { projectCitationSidecarPublic } from "../src/main/services/vault-query/citations/citation-sidecar.ts";
import { validateCitations } from "../src/main/services/vault-query/citations/validate-citations.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const THREADS = 2_000;
const LONG_THREAD_MESSAGES = 20_000;
const SHORT_THREAD_MESSAGES = 500;
const PAGE = 50;
const ROUNDS = 31;
const MAX_MS = 50;
// A conversation's messages are counted, which takes half a millisecond for these.
const HISTORY_TOKENS = 30_000;
/**
 * Bounds the median of the long conversation divided by that of the short one, which has a
 * fortieth of its messages.
 */
const MAX_GROWTH = 1.5;
const VAULT = "vault-1";
const AGENT = "archivist";
const DATABASE = "memory.db";

OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
const infrastructure = initializeDatabaseInfrastructure({ appDataPath: folder, vaultsBasePath: folder });
await infrastructure.migrationManager.migrate(DATABASE, "memory");
const connection = infrastructure.connectionManager.getConnection(DATABASE);
const stores = openMemoryStores(connection);
/**
 * Built on the same message store that `converse` fills. Its checkpoints go to the same database.
 */
const hydrator = new ThreadHistoryHydrator(stores.messageStore, {
  summaryCheckpoints: {
    store: new SummaryCheckpointStore(connection),
    // A fixed sentence in place of a model's summary, so no time of a model enters the
    // measurement.
    summarizer: async () => "They spoke about the notes.",
    asyncGeneration: false,
  },
});

try {
  // The long and the short conversation come first, and the loop starts at 2 to count them in,
  // which makes 2000 altogether. The others have four messages each.
  const longThread = await converse(LONG_THREAD_MESSAGES);
  const shortThread = await converse(SHORT_THREAD_MESSAGES);
  for (let thread = 2; thread < THREADS; thread++) await converse(4);

  report(`listing ${PAGE} of ${THREADS} threads`, await medianMs(listThreads));
  const threads = { longThread, shortThread };
  await compare("opening a thread", openThread, threads);
  await compare("preparing the next turn", prepareTurn, threads);
} finally {
  await infrastructure.connectionManager.closeAllConnections();
  infrastructure.quotaEnforcer.destroy();
  rmSync(folder, { recursive: true });
}

/**
 * Creates a conversation in which questions and answers alternate, starting with a question.
 * Answers have what real ones carry along: citations, a structured copy of the text and the parts
 * of their turn. Messages and parts are each written in one call, and the parts refer to the
 * messages by `executionId`.
 */
async function converse(messageCount: number): Promise<string> {
  const { id } = await stores.threadManager.create({ agentId: AGENT, vaultId: VAULT, title: "Plans" });
  // Three sources are offered and the text cites two of them, so the projection is made from a map
  // that holds more than is cited.
  const citationMap = buildCitationMap([1, 2, 3].map((blockId) => ({ blockId, title: `Source ${blockId}` })));
  const text = `${"What the sources say about it. ".repeat(40)}[S1] [S2]`;
  const promptProjection = projectCitationSidecarPublic({
    citationMap,
    validation: validateCitations(text, citationMap),
  });
  const messages = Array.from({ length: messageCount }, (_, number) => {
    // One second apart, so that the order by time is the order of the numbers.
    const createdAt = new Date(Date.UTC(2026, 0, 1) + number * 1000).toISOString();
    const common = { id: `${id}-${number}`, stepIndex: 0, tokenCount: null, createdAt };
    if (number % 2 === 0) return { ...common, role: "user" as const, content: "What do my notes say?" };
    return {
      ...common,
      role: "assistant" as const,
      content: text,
      executionId: `${id}-job-${number}`,
      ir: { version: 1 as const, nodes: [{ kind: "text" as const, content: text }] },
      promptProjection,
    };
  });
  await stores.messageStore.append(id, messages);
  // Questions have no `executionId` and yield no parts. Each answer records a tool call, its
  // result and the text, the three parts that `openThread` counts on.
  const parts = messages.flatMap((message) => {
    if (!("executionId" in message)) return [];
    const turn = new TurnPartsBuilder(message.executionId);
    turn.toolCall("c1", "vault.search.lexical", { query: "notes" });
    turn.toolResult("c1", true);
    turn.text(text);
    return turn.toOrderedParts();
  });
  await stores.messagePartsStore.writeParts(id, parts);
  return id;
}

/**
 * Listing covers three queries: a page of conversations, the total for the same filter, and the
 * message counts of those on the page.
 */
async function listThreads(): Promise<void> {
  const shown = { status: "active", includesShared: true, agentIds: [AGENT] } as const;
  const threads = await stores.threadManager.list(VAULT, { ...shown, limit: PAGE });
  await stores.threadManager.count(VAULT, shown);
  await stores.messageStore.getMessageCounts(threads.map(({ id }) => id));
}

async function openThread(threadId: string): Promise<void> {
  const messages = await stores.messageStore.getMessages(threadId, { limit: PAGE });
  await stores.messageStore.getMessageCount(threadId);
  // An empty list in place of a missing id makes `flatMap` drop the questions.
  const executionIds = messages.flatMap(({ executionId }) => executionId ?? []);
  const parts = await stores.messagePartsStore.getOrderedParts(threadId, executionIds);
  // Of 50 successive messages 25 are answers, with three parts each, so 75 are expected. This
  // holds only while roles alternate and `PAGE` is even.
  if (parts.length !== (PAGE / 2) * 3) throw new Error("The page has lost parts of its turns");
}

/**
 * The check makes sure that a short time does not come from a history cut down to almost nothing:
 * at least 50 messages must remain within the budget.
 */
async function prepareTurn(threadId: string): Promise<void> {
  const { messages } = await hydrator.hydrateWithMetrics(threadId, { historyBudget: HISTORY_TOKENS });
  if (messages.length < PAGE) throw new Error("The model would miss what was said last");
}

/**
 * Does the same work on both conversations and prints the long one's time and its growth. Medians
 * of 10 and 12 ms give a ratio of 1.20. The limits are printed beside the figures and nothing is
 * thrown when they are exceeded.
 */
async function compare(
  what: string,
  work: (threadId: string) => Promise<void>,
  { longThread, shortThread }: { longThread: string; shortThread: string },
): Promise<void> {
  const shortMs = await medianMs(() => work(shortThread));
  const longMs = await medianMs(() => work(longThread));
  report(`${what} with ${LONG_THREAD_MESSAGES} messages`, longMs);
  const growth = (longMs / shortMs).toFixed(2);
  console.log(`${what}: ratio ${growth} to one with ${SHORT_THREAD_MESSAGES} (at most ${MAX_GROWTH})`);
}

/**
 * Runs the work once untimed and then 31 times, and returns the middle time, at index 15 of the
 * sorted list. An odd number of rounds gives a single middle value, and a few slow rounds barely
 * move it.
 */
async function medianMs(work: () => Promise<void>): Promise<number> {
  const times: number[] = [];
  // The first time may have a summary written.
  await work();
  for (let round = 0; round < ROUNDS; round++) {
    const startedAt = performance.now();
    await work();
    times.push(performance.now() - startedAt);
  }
  return times.toSorted((one, other) => one - other)[Math.floor(ROUNDS / 2)]!;
}

function report(what: string, ms: number): void {
  console.log(`${what}: ${ms.toFixed(1)} ms (at most ${MAX_MS})`);
}
