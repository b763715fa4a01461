import type {
  AgentThreadSummary,
  HistoryMessage,
  ThreadHistoryPage,
} from "../../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ask } from "../../bridge/ask.ts";
import { Store } from "../../bridge/store.ts";
import { nameConversation } from "../conversations/name-conversation.ts";

export interface TranscriptState {
  /** Oldest first, without a gap up to the latest one. */
  readonly messages: readonly HistoryMessage[];
  readonly hasOlder: boolean;
  /** Undefined until it is read, null for a conversation that is gone. */
  readonly thread: AgentThreadSummary | null | undefined;
  readonly error?: unknown;
}

type ReadPage = (request: { threadId: string; before?: string }) => Promise<ThreadHistoryPage>;

const readPage: ReadPage = (request) => ask(AgentIpcChannel.GET_HISTORY, request);

/** What was said in one conversation, as far as somebody has looked back. */
export class Transcript {
  readonly store = new Store<TranscriptState>({ messages: [], hasOlder: false, thread: undefined });
  readonly #threadId: string;
  readonly #read: ReadPage;
  #older: Promise<void> | undefined;
  #refreshCount = 0;

  constructor(threadId: string, read = readPage) {
    this.#threadId = threadId;
    this.#read = read;
  }

  /** Reads the latest messages. Those before them stay. */
  async refresh(): Promise<void> {
    this.#refreshCount += 1;
    const refresh = this.#refreshCount;
    try {
      const page = await this.#read({ threadId: this.#threadId });
      if (refresh !== this.#refreshCount) return;
      if (page.hasFailed) throw new Error("Failed to read the conversation");
      this.store.set(({ messages, hasOlder }) => ({
        ...joinLatest(messages, hasOlder, page),
        thread: page.thread ? nameConversation(page.thread) : null,
      }));
    } catch (error) {
      this.store.set((state) => ({ ...state, error }));
    }
  }

  /** Reads what was said before the oldest message that is known. */
  readOlder(): Promise<void> {
    this.#older ??= this.#readOlder().finally(() => {
      this.#older = undefined;
    });
    return this.#older;
  }

  /** All that was said, for use elsewhere. */
  async readWhole(): Promise<readonly HistoryMessage[]> {
    const pages: (readonly HistoryMessage[])[] = [];
    let before: string | undefined;
    do {
      const page = await this.#read({ threadId: this.#threadId, ...(before !== undefined && { before }) });
      if (page.hasFailed) throw new Error("Failed to read the conversation");
      pages.unshift(page.messages);
      before = page.hasMore ? page.messages[0]?.id : undefined;
    } while (before !== undefined);
    return pages.flat();
  }

  async #readOlder(): Promise<void> {
    const [oldest] = this.store.value.messages;
    if (!oldest || !this.store.value.hasOlder) return;
    const page = await this.#read({ threadId: this.#threadId, before: oldest.id });
    // The next time that somebody looks back, it is tried again.
    if (page.hasFailed) return;
    this.store.set((state) => {
      // It was read anew meanwhile.
      if (state.messages[0]?.id !== oldest.id) return state;
      return { ...state, messages: [...page.messages, ...state.messages], hasOlder: page.hasMore };
    });
  }
}

function joinLatest(
  known: readonly HistoryMessage[],
  hasOlder: boolean,
  { messages, hasMore }: ThreadHistoryPage,
): Pick<TranscriptState, "messages" | "hasOlder"> {
  const joint = known.findIndex(({ id }) => id === messages[0]?.id);
  if (joint <= 0) return { messages, hasOlder: hasMore };
  return { messages: [...known.slice(0, joint), ...messages], hasOlder };
}

const KEPT_TRANSCRIPTS = 12;
const transcripts = new Map<string, Transcript>();

/** Whoever comes back to a conversation finds it at once. */
export function openTranscript(threadId: string): Transcript {
  const transcript = transcripts.get(threadId) ?? new Transcript(threadId);
  transcripts.delete(threadId);
  transcripts.set(threadId, transcript);
  const [oldest] = transcripts.keys();
  if (transcripts.size > KEPT_TRANSCRIPTS && oldest) transcripts.delete(oldest);
  return transcript;
}
