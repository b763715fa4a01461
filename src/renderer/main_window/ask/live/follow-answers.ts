import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import type { LateAnswer } from "../../../../../shared/agent/late-answer.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ExternalAgentIpcChannel } from "../../../../../shared/channels/external-agent.ts";
import { type StreamPayload, StreamRendererChannel } from "../../../../../shared/channels/stream.ts";
import { ask } from "../../bridge/ask.ts";
import { bridge } from "../../bridge/bridge.ts";
import type { PushedEvent } from "../../bridge/use-pushed.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { isOpen, LiveAnswers, type OpenAnswer } from "./live-answers.ts";
import { tellFailure } from "./tell-failure.ts";
import { noteAnswer } from "./unread.ts";

/** What jobs are told of by: some name their execution, others carry the whole job. */
interface JobNews {
  readonly executionId?: string;
  readonly threadId?: string;
  readonly type?: string;
  readonly job?: { readonly id: string };
}

interface ThreadNews {
  readonly threadId: string;
  readonly lateAnswer?: LateAnswer;
}

const ANSWER_CHANNELS = [
  StreamRendererChannel.AGENT_CHUNK,
  StreamRendererChannel.EXTERNAL_AGENT_CHUNK,
  StreamRendererChannel.AGENT_REASONING,
  StreamRendererChannel.AGENT_TOOL_CALL,
  StreamRendererChannel.AGENT_TOOL_RESULT,
  StreamRendererChannel.AGENT_COMPLETE,
  StreamRendererChannel.AGENT_ERROR,
  StreamRendererChannel.AGENT_ABORTED,
];

/** With them, an answer begins or ceases to wait for the user, who has just decided and looks at it. */
const PAUSES = [AgentEventType.EXECUTION_PAUSED, AgentEventType.EXECUTION_RESUMED];

/** After them, another answer may have its turn, or the same one another attempt. */
const TURN_CHANGES = [
  ...PAUSES,
  AgentEventType.EXECUTION_QUEUED,
  AgentEventType.EXECUTION_COMPLETED,
  AgentEventType.EXECUTION_FAILED,
  AgentEventType.EXECUTION_CANCELLED,
  StreamRendererChannel.AGENT_COMPLETE,
  StreamRendererChannel.AGENT_ERROR,
  StreamRendererChannel.AGENT_ABORTED,
];

/** The queue moves on a moment after an answer has ended. */
const UNTIL_NEXT_TURN_MS = 250;

export const liveAnswers = new LiveAnswers();

/** Has the window know what is being answered, wherever it was asked. */
export function followAnswers(): void {
  for (const channel of ANSWER_CHANNELS) {
    bridge.on<StreamPayload>(channel, (payload) => {
      if (channel === StreamRendererChannel.AGENT_COMPLETE) {
        noteAnswer(liveAnswers.store.value.get(payload.executionId ?? ""));
      }
      liveAnswers.hear(channel, payload);
    });
  }
  bridge.on<PushedEvent<JobNews>>(AgentEventType.EXECUTION_QUEUED, ({ data }) => {
    const { executionId, threadId, type } = data;
    if (type === "chat" && executionId && threadId) liveAnswers.begin({ executionId, threadId });
  });
  bridge.on<PushedEvent<JobNews>>(AgentEventType.EXECUTION_CANCELLED, ({ data }) => {
    liveAnswers.end(data.executionId ?? data.job?.id ?? "", "stopped");
  });
  bridge.on<PushedEvent<ThreadNews>>(AgentEventType.THREAD_UPDATED, ({ data }) => {
    if (data.lateAnswer) noteAnswer(data);
  });
  // They would stay on the screen as what was said last.
  bridge.on<PushedEvent<{ readonly threadId?: string }>>(AgentEventType.MEMORY_CLEARED, ({ data }) => {
    for (const answer of liveAnswers.store.value.values()) {
      const isCleared = data.threadId ? answer.threadId === data.threadId : !isOpen(answer);
      if (isCleared) liveAnswers.forget(answer.executionId);
    }
  });
  let timer: ReturnType<typeof setTimeout> | undefined;
  for (const channel of TURN_CHANGES) {
    bridge.on(channel, () => {
      if (liveAnswers.store.value.size === 0 && !liveAnswers.isReading) return;
      clearTimeout(timer);
      timer = setTimeout(() => void readOpenAnswers(), UNTIL_NEXT_TURN_MS);
    });
  }
  for (const channel of PAUSES) bridge.on(channel, () => void readOpenAnswers());
}

/** Whether the window tells itself what becomes of it. */
export const isFollowed = (executionId: string): boolean => liveAnswers.store.value.has(executionId);

async function listOpenAnswers(): Promise<OpenAnswer[]> {
  const own = ask(AgentIpcChannel.LIST_ACTIVE_CHATS, {});
  return [...(await own), ...(await listOutsideAnswers())];
}

async function listOutsideAnswers(): Promise<OpenAnswer[]> {
  try {
    const turns = await ask(ExternalAgentIpcChannel.LIST_ACTIVE_TURNS);
    return turns.map(({ runId, providerKind, ...turn }) => ({
      ...turn,
      status: "running",
      outside: { runId, providerKind },
    }));
  } catch (error) {
    writeLog("warn", "The open answers of outside assistants could not be read", { error });
    return [];
  }
}

/** Asks what is open, for a window that begins anew, and for what nobody tells: whose turn it is. */
export async function readOpenAnswers(): Promise<void> {
  try {
    await liveAnswers.read(listOpenAnswers);
    // Those that are tried again are open again.
    for (const answer of liveAnswers.store.value.values()) if (answer.state === "failed") tellFailure(answer);
  } catch (error) {
    writeLog("warn", "The open answers could not be read", { error });
  }
}
