/*
 * Has the assistant's runs answer chat messages and finds the conversation each message belongs
 * to. Submitting a prompt yields an execution ID; from then on the run is in hand, its turn is
 * noted for the bridge, and the wait for its answer starts. A run started earlier joins the same
 * path without a new prompt. It stays in hand until the caller ends the reply, and this shared set
 * keeps the list of owed replies and the late-answer listener from giving out one answer twice.
 * Conversations are looked up by agent and session key and created when there are none.
 */
import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import type { AttachmentRef } from "../../../../../shared/agent/attachment-ref.ts";
import { listCitedHandles } from "../../../../../shared/agent/citations.ts";
import type { LateAnswer } from "../../../../../shared/agent/late-answer.ts";
import { listCitedEntries } from "../../../../../shared/agent/list-cited-entries.ts";
import { nameSources } from "../../../../../shared/agent/name-sources.ts";
import { BUILT_IN_MODEL_ID } from "../../../../../shared/models/static-models.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ConnectionAgent } from "../../agent/agent-service.ts";
import type { OwedReply } from "../../agent/jobs/owed-reply.ts";
import { ownModelOf } from "../../agent/runs/own-model-of.ts";
import { isModelHere } from "../../agent/runs/to-called-model.ts";
import type { AgentChatOptions, TerminalEngine, TerminalThreads } from "../bot/terminal-services.ts";
import type { TerminalSettings } from "../terminal-settings.ts";
import { AnswerWait } from "./answer-wait.ts";
import type { TerminalAgents } from "./terminal-agents.ts";

/** Learns which chat a run belongs to. */
export interface TurnTracker {
  trackTurn(runExecutionId: string, chatId: string, sessionKey: string): void;
  /** For a run that may have asked something before. */
  resumeTurn(runExecutionId: string, chatId: string, sessionKey: string): void;
  /**
   * Called when the wait for the answer is over, whether it came or failed.
   */
  clearTurn(runExecutionId: string): void;
}

export interface TerminalEngineParts {
  /** Asked at each use: the assistant can be replaced while the bot runs. */
  readonly getAgentSubSystem: () => TerminalAgents;
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  readonly logger: NamedLogger;
  readonly settings: Pick<TerminalSettings, "getLocalModel" | "setLocalModel">;
  /**
   * When left out, this and the next one fall back to the constants below: ten minutes and five
   * seconds.
   */
  readonly streamSafetyTimeoutMs?: number;
  readonly queueNoticeDelayMs?: number;
}

const SOURCE = "kestrune-terminal";
const STREAM_SAFETY_TIMEOUT_MS = 10 * 60_000;
const QUEUE_NOTICE_DELAY_MS = 5_000;
/** What an answer has promised comes soon after it. */
const RUNS_FOLLOWED = 20;
/**
 * The four ranges cover all ASCII punctuation, which Markdown lets a backslash escape: `a*b`
 * becomes `a\*b`.
 */
const MARKDOWN_SIGNS = /[!-/:-@[-`{-~]/g;

/** Has the assistant answer chats: each goes on in one conversation, which is found again after a restart. */
export class TerminalEngineAdapter implements TerminalEngine, TerminalThreads {
  readonly handlesTimeouts = true;
  readonly #parts: TerminalEngineParts;
  /** By vault and session: each vault's agent has a conversation of its own with the chat. */
  readonly #pendingThreads = new Map<string, Promise<string>>();
  #hitlBridge: TurnTracker | null = null;
  /** Each ends the wait for what one of the last runs has promised. */
  readonly #endsOfWaits: (() => void)[] = [];
  /** The chats of the runs that are waited for. */
  readonly #turns = new Map<string, Pick<AgentChatOptions, "chatId" | "sessionKey">>();
  /** The runs whose answers are waited for or being sent. */
  readonly #inHand = new Set<string>();

  constructor(parts: TerminalEngineParts) {
    this.#parts = parts;
  }

  /** Null detaches it: the bot ends, and nobody can be told anything any more. */
  setHitlBridge(bridge: TurnTracker | null): void {
    this.#hitlBridge = bridge;
    // `splice(0)` empties the list as it hands out the entries, so no wait is ended a second time.
    if (!bridge) for (const endWait of this.#endsOfWaits.splice(0)) endWait();
    // A bridge attached while runs are going on learns of each of them here, since their own calls
    // to the bridge are past.
    for (const [run, { chatId, sessionKey }] of this.#turns) bridge?.resumeTurn(run, chatId, sessionKey);
  }

  /**
   * The result holds the text alone. The execution ID reaches the caller through `onSubmit`, and
   * the caller needs it for `endReply`: until then the run counts as in hand, even if the wait has
   * failed.
   */
  async chat(
    threadId: string,
    prompt: string,
    options: AgentChatOptions,
  ): Promise<{ readonly text: string }> {
    const agents = this.#parts.getAgentSubSystem();
    // The message may be the first thing since the start that needs a model.
    await agents.wakeProviders();
    // May be undefined: then spreading it into the request adds nothing, and the bridge isn't told
    // of the run.
    const agent = await agents.getOrCreateConnectionAgent();
    // A chosen model is missed by its name.
    if ((await agents.isDegraded()) && !(await this.#hasChosenModel(threadId, agent))) {
      throw new Error("AI assistant is not configured. Please add API credentials in Settings.");
    }
    // What is chosen in this conversation also becomes the model with which later ones start, see
    // `#createThread`.
    this.#rememberChoice(await agents.findChosenModel(threadId));
    const { botId, chatId, sessionKey, messageId, attached = [] } = options;
    const { executionId } = await agents.streamChat({
      threadId,
      prompt,
      ...agent,
      ...(attached.length > 0 && { attachmentRefs: [toFile(attached)] }),
      context: {
        threadId,
        resourceId: SOURCE,
        metadata: { botId, chatId, sessionKey, messageId, source: SOURCE },
      },
    });
    // Comes as soon as the ID is known, before any further await: a run that isn't in hand could
    // be listed as owed and taken up a second time.
    this.#takeInHand(executionId, options);
    if (agent) this.#hitlBridge?.trackTurn(executionId, chatId, sessionKey);
    const { logger } = this.#parts;
    logger.info("Chat submitted to agent queue", { executionId, threadId, agentId: agent?.agentId });
    const { text } = await this.collectStream(executionId, threadId, options);
    return { text: await this.#nameSources(text, threadId, executionId) };
  }

  /**
   * Asked only while the assistant is degraded. The built-in model counts if it was set
   * explicitly, but not if it is merely what the settings resolve to: with no thread model,
   * `explicit.model` null and the built-in one resolved, the result is false and `chat` throws.
   */
  async #hasChosenModel(threadId: string, agent: ConnectionAgent | undefined): Promise<boolean> {
    const agents = this.#parts.getAgentSubSystem();
    if (await agents.findThreadModel(threadId)) return true;
    if (!agent) return false;
    const { explicit, resolved } = await agents.getConnectionAgentConfig(agent.vaultId);
    return explicit.model !== null || resolved.model !== BUILT_IN_MODEL_ID;
  }

  async listOwedReplies(chat: Pick<OwedReply, "botId" | "chatId">): Promise<readonly OwedReply[]> {
    // Runs in hand are left out below, as their answers are already being waited for or sent.
    const owed = await this.#parts.getAgentSubSystem().listOwedReplies();
    return owed.filter(
      ({ botId, chatId, executionId }) =>
        botId === chat.botId && chatId === chat.chatId && !this.#inHand.has(executionId),
    );
  }

  async resumeChat(
    { executionId, threadId }: OwedReply,
    options: AgentChatOptions,
  ): Promise<{ readonly text: string }> {
    // As in `chat`, the run is in hand before the first await, so a listing made in the meantime
    // leaves it out.
    this.#takeInHand(executionId, options);
    this.#hitlBridge?.resumeTurn(executionId, options.chatId, options.sessionKey);
    const findAnswer = () => this.#parts.getAgentSubSystem().findAnswer(threadId, executionId);
    const { text } = await this.collectStream(executionId, threadId, options, findAnswer);
    return { text: await this.#nameSources(text, threadId, executionId) };
  }

  /**
   * With `isSent` false the run leaves the hand without being noted, so it can be listed as owed
   * again.
   */
  async endReply(executionId: string, isSent: boolean): Promise<void> {
    try {
      if (isSent) await this.#parts.getAgentSubSystem().noteReply(executionId);
    } catch (error) {
      this.#parts.logger.warn("An answer may be sent again", { executionId, error: messageOf(error) });
    }
    // Reached even if noting failed. It has to come after the noting: otherwise the run could be
    // listed as owed while its note is still being written.
    this.#inHand.delete(executionId);
  }

  async cancelReplies(botId: string): Promise<void> {
    try {
      const agents = this.#parts.getAgentSubSystem();
      for (const { executionId, ...reply } of await agents.listOwedReplies()) {
        if (reply.botId !== botId) continue;
        // Cancelled before it is noted: if cancelling fails, the reply still counts as owed.
        await agents.cancelExecution(executionId);
        await agents.noteReply(executionId);
      }
    } catch (error) {
      this.#parts.logger.warn("The runs of a former bot may go on", { error: messageOf(error) });
    }
  }

  #takeInHand(executionId: string, { chatId, sessionKey, onSubmit, onLateAnswer }: AgentChatOptions): void {
    this.#inHand.add(executionId);
    this.#turns.set(executionId, { chatId, sessionKey });
    onSubmit?.(executionId);
    // Subscribes before the answer is there, so that nothing it promises can arrive unheard.
    if (onLateAnswer) this.#awaitLateAnswers(executionId, onLateAnswer);
  }

  /** `findAnswer` is for a run that may have ended already. */
  async collectStream(
    executionId: string,
    threadId: string,
    { onQueueWait }: Pick<AgentChatOptions, "onQueueWait"> = {},
    findAnswer?: () => Promise<string | undefined>,
  ): Promise<{ readonly text: string }> {
    const { eventBus, logger, streamSafetyTimeoutMs, queueNoticeDelayMs } = this.#parts;
    const wait = new AnswerWait({
      eventBus,
      logger,
      executionId,
      findAnswer,
      streamSafetyTimeoutMs: streamSafetyTimeoutMs ?? STREAM_SAFETY_TIMEOUT_MS,
      queueNoticeDelayMs: queueNoticeDelayMs ?? QUEUE_NOTICE_DELAY_MS,
      sendQueueNotice: onQueueWait && (() => onQueueWait({ executionId, threadId })),
      cancelRun: () => this.#parts.getAgentSubSystem().cancelExecution(executionId),
    });
    try {
      // The `await` matters: with a bare `return`, the `finally` block would run at once and clear
      // the turn while the answer is still pending.
      return await wait.answer;
    } finally {
      // Only the turn ends here. The run stays in `#inHand`, because its answer has yet to be
      // sent.
      this.#turns.delete(executionId);
      this.#hitlBridge?.clearTurn(executionId);
    }
  }

  #awaitLateAnswers(runExecutionId: string, send: (text: string) => Promise<void>): void {
    const { eventBus, logger } = this.#parts;
    const endWait = eventBus.subscribe(AgentEventType.THREAD_UPDATED, async ({ data }) => {
      const { threadId, lateAnswer } = data as {
        readonly threadId: string;
        readonly lateAnswer?: LateAnswer;
      };
      // Two runs are involved: `runExecutionId` is the one that made the promise,
      // `lateAnswer.executionId` the one that brought the answer. If the latter is in hand, its
      // answer is already on its way by another path.
      if (lateAnswer?.runExecutionId !== runExecutionId || this.#inHand.has(lateAnswer.executionId)) return;
      const { executionId } = lateAnswer;
      try {
        const text = await this.#parts.getAgentSubSystem().findAnswer(threadId, executionId);
        if (text) await send(await this.#nameSources(text, threadId, executionId));
        // Runs only after the sending, so a failed one leaves the answer owed. An empty answer
        // isn't sent, but is noted all the same.
        await this.endReply(executionId, true);
      } catch (error) {
        logger.warn("A late answer could not be sent", { executionId, error: messageOf(error) });
      }
    });
    this.#endsOfWaits.push(endWait);
    // The 21st wait makes the list longer than 20, which ends the oldest one. Without this, each
    // run would leave a subscription behind.
    if (this.#endsOfWaits.length > RUNS_FOLLOWED) this.#endsOfWaits.shift()?.();
  }

  async #nameSources(text: string, threadId: string, executionId: string): Promise<string> {
    const { getAgentSubSystem, logger } = this.#parts;
    const handles = listCitedHandles(text);
    // Without citations, the sources needn't be fetched.
    if (handles.length === 0) return text;
    // Names are an extra: if the sources can't be read, the answer goes out with its handles as
    // they are.
    try {
      const sources = await getAgentSubSystem().getSources(threadId, executionId);
      return nameSources(text, listCitedEntries(handles, sources), (title) =>
        title.replace(MARKDOWN_SIGNS, "\\$&"),
      );
    } catch (error) {
      logger.warn("The sources of an answer are not named", { executionId, error: messageOf(error) });
      return text;
    }
  }

  /** Looks at each message anew: the conversation may have been put away in the window. */
  async getOrCreateThread(sessionKey: string): Promise<string> {
    const agent = await this.#findAgent();
    // As JSON, the two parts can't run into each other, whatever characters they contain. A
    // missing vault is written as null.
    const key = JSON.stringify([agent?.vaultId, sessionKey]);
    const known = this.#pendingThreads.get(key);
    if (known) return known;
    const pending = this.rehydrateOrCreateThread(sessionKey, agent);
    // There is no await between the lookup and this line, so of two messages arriving together the
    // second finds the promise of the first, and only one conversation is created.
    this.#pendingThreads.set(key, pending);
    try {
      return await pending;
    } finally {
      // Removed on failure, too, so the next message tries again instead of getting the same
      // rejection.
      this.#pendingThreads.delete(key);
    }
  }

  async rehydrateOrCreateThread(sessionKey: string, agent?: ConnectionAgent): Promise<string> {
    const { logger, settings } = this.#parts;
    const owner = agent ?? (await this.#findAgent());
    const threadId = await this.#findThread(sessionKey, owner);
    // The local model is given to new conversations only; one that is found keeps its own.
    if (!threadId) return this.#createThread(sessionKey, owner, settings.getLocalModel());
    logger.info("Rehydrated terminal thread from persistent store", { sessionKey, threadId });
    return threadId;
  }

  async #createThread(
    sessionKey: string,
    agent: ConnectionAgent | undefined,
    modelId: string | null,
  ): Promise<string> {
    const { getAgentSubSystem, logger } = this.#parts;
    const { id: threadId } = await getAgentSubSystem().createThread({
      title: `Terminal: ${sessionKey}`,
      metadata: { source: SOURCE, sessionKey, ...(modelId && { _model: modelId }) },
      ...agent,
    });
    logger.info("Thread created for terminal session", { sessionKey, threadId });
    return threadId;
  }

  /**
   * Creates nothing. Without a conversation it names the local model, since that is what a new one
   * would get.
   */
  async findModel(sessionKey: string): Promise<string | undefined> {
    const { getAgentSubSystem, settings } = this.#parts;
    const threadId = await this.#findThread(sessionKey, await this.#findAgent());
    return threadId ? getAgentSubSystem().findThreadModel(threadId) : (settings.getLocalModel() ?? undefined);
  }

  /**
   * Unlike `findModel`, this doesn't fall back to the local model: without a conversation nothing
   * has been chosen.
   */
  async findChosenModel(sessionKey: string): Promise<string | undefined> {
    const threadId = await this.#findThread(sessionKey, await this.#findAgent());
    return threadId && this.#parts.getAgentSubSystem().findChosenModel(threadId);
  }

  /**
   * Creates the conversation if there is none, so that the choice has a place. The result tells
   * whether anything has been said in it yet.
   */
  async keepModel(sessionKey: string, modelId: string): Promise<boolean> {
    const threadId = await this.getOrCreateThread(sessionKey);
    const { messageCount } = await this.#parts.getAgentSubSystem().keepThreadModel(threadId, modelId);
    // Only after the conversation has taken the model: if that fails, the setting stays as it was.
    this.#rememberChoice(modelId);
    return messageCount > 0;
  }

  /** A service isn't remembered: it would get what is said in other vaults, too. */
  #rememberChoice(chosen: string | undefined): void {
    const modelId = ownModelOf(chosen);
    // No choice leaves the setting alone, while a model that isn't here sets it to null, so an
    // earlier local model isn't used for new conversations either.
    if (modelId) this.#parts.settings.setLocalModel(isModelHere(modelId) ? modelId : null);
  }

  /** Never fails because of the former conversation. */
  async clearThread(sessionKey: string): Promise<void> {
    const { getAgentSubSystem, logger } = this.#parts;
    const agents = getAgentSubSystem();
    const agent = await this.#findAgent();
    const threadId = await this.#findThread(sessionKey, agent);
    if (!threadId) return;
    const modelId = ownModelOf(await agents.findChosenModel(threadId));
    // The new conversation carries the choice over. Without one, none is created now; the next
    // message does that. Being created first, a failure here leaves the former conversation
    // unarchived.
    if (modelId) await this.#createThread(sessionKey, agent, modelId);
    try {
      await agents.archiveThread(threadId);
    } catch (error) {
      logger.warn("Failed to archive cleared terminal thread", { threadId, error: messageOf(error) });
    }
  }

  /**
   * Without an agent there is nothing to search by, and the result is undefined.
   */
  async #findThread(sessionKey: string, agent: ConnectionAgent | undefined): Promise<string | undefined> {
    const agents = this.#parts.getAgentSubSystem();
    return agent && agents.findThreadBySessionKey(agent.vaultId, agent.agentId, sessionKey);
  }

  #findAgent(): Promise<ConnectionAgent | undefined> {
    return this.#parts.getAgentSubSystem().getOrCreateConnectionAgent();
  }
}

/** Called after the line with which its first text begins. */
function toFile(texts: readonly string[]): AttachmentRef {
  const text = texts.join("\n\n");
  const data = Buffer.from(text).toString("base64");
  const fileName = `${text.slice(0, text.indexOf(":\n"))}.txt`;
  return { type: "file", pendingUpload: { data, fileName, mimeType: "text/plain" } };
}
