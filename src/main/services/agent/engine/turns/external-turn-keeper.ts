/*
 * Writes what an outside program has answered into the places where a conversation is kept:
 * question, answer, ordered parts, run journal and metadata. One journal step is built first and
 * shared by the answer, the journal and, where the program gave no parts, the parts too. The
 * stages run one after another, because the answer needs the question's position and the title
 * depends on how many messages are stored by then. Most writes go through attemptStage, which logs
 * a failure and lets the next stage go on. Events are published after the writes they tell of have
 * been tried.
 */
import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { titleFromPrompt } from "../../../../../../shared/agent/title-from-prompt.ts";
import { questionIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import { filledTextOf } from "../../../../../../shared/values.ts";
import { DEFAULT_AGENT_ID } from "../../agents/agent-configuration.ts";
import type { MessagePosition } from "../../memory/history/message-position.ts";
import { NO_USAGE } from "../../memory/journal/agent-run.ts";
import type { AgentStep } from "../../memory/journal/agent-step.ts";
import { buildTurnPartsFromSteps } from "../../memory/parts/build-turn-parts-from-steps.ts";
import { nameOutsideModel } from "../../runs/name-outside-model.ts";
import { findEarlierSources } from "../chat/earlier-sources.ts";
import { type CitationProjection, mergeCitationProjections } from "../chat/merge-citation-projections.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import { attemptStage } from "./attempt-stage.ts";
import { buildExternalRuntimeStep } from "./build-external-runtime-step.ts";
import {
  type ExternalRuntimeTurnPersistenceInput,
  mapExternalRuntimeOutcome,
  measureExternalRuntimeTurn,
} from "./external-runtime-turn.ts";
import { isConversationGone } from "./is-conversation-gone.ts";
import { type AnswerPlaces, writeAnswer } from "./write-answer.ts";
import { type Question, writeQuestion } from "./write-question.ts";
import { writeRunJournal } from "./write-run-journal.ts";

export interface ExternalTurnKeeperParts extends AnswerPlaces {
  readonly publisher: Pick<EnginePublisher, "publish">;
}

/** Keeps the turns that programs outside have answered in the assistant's place. */
export class ExternalTurnKeeper {
  readonly #parts: ExternalTurnKeeperParts;

  constructor(parts: ExternalTurnKeeperParts) {
    this.#parts = parts;
  }

  /** Before the answer: whatever becomes of it, the question is there. */
  persistExternalQuestion(question: Question): Promise<MessagePosition | undefined> {
    // A failed write is logged and gives undefined, so the caller goes on without a position
    // instead of failing.
    return attemptStage(question.executionId, "Failed to persist external runtime user message", () =>
      writeQuestion(this.#parts.stores.messageStore, question),
    );
  }

  async persistExternalRuntimeTurn(input: ExternalRuntimeTurnPersistenceInput): Promise<void> {
    const { executionId, threadId, orderedParts = [] } = input;
    const { stores } = this.#parts;
    // A lookup that fails gives undefined, which doesn't count as gone: in doubt the turn is kept.
    const isGone = await attemptStage(executionId, "Failed to look for the conversation", () =>
      isConversationGone(stores, threadId),
    );
    if (isGone) return;
    const { assistantText: text = "" } = input;
    // The sources are awaited first, since the step carries them to everything that is written
    // from it.
    const step = buildExternalRuntimeStep(input, text, await this.#findSources(input, text));
    // Has to precede the answer, which is written with the position that this returns.
    const question = await this.#persistAskedQuestion(input);
    await this.#persistAnswer(input, text, step, question);
    // The program's own parts are preferred; an empty list counts as none.
    const parts = orderedParts.length > 0 ? orderedParts : buildTurnPartsFromSteps(executionId, [step]);
    await attemptStage(executionId, "Failed to persist external ordered turn parts", () =>
      stores.messagePartsStore.writeParts(threadId, parts),
    );
    await this.persistExternalRuntimeJournal(input, DEFAULT_AGENT_ID, step);
    await this.persistExternalRuntimeThreadMetadata(input, text !== "");
  }

  async persistExternalRuntimeJournal(
    input: ExternalRuntimeTurnPersistenceInput,
    agentId: string,
    step: AgentStep,
  ): Promise<void> {
    // The execution's id serves as the run's id here, not input.runId, and failures are logged
    // under it too.
    const { executionId: runId, threadId, vaultId, startedAt, completedAt } = input;
    const { providerKind, externalRuntimeInstanceId, model = null, scopeLockHash = null } = input;
    // There is no budget to record for such a run, so budgetConfig says which runtime and model
    // answered.
    const runtime = { executionTargetType: "external_runtime", providerKind, externalRuntimeInstanceId };
    const totals = { totalUsage: NO_USAGE, totalCost: 0 };
    const record = {
      run: {
        runId,
        agentId,
        threadId,
        vaultId,
        outcome: mapExternalRuntimeOutcome(input),
        budgetConfig: { ...runtime, model, scopeLockHash },
        startedAt,
        completedAt,
        totalSteps: 0,
        ...totals,
      },
      steps: [step],
      summary: {
        totalSteps: 1,
        ...totals,
        toolCallCount: input.tools.length,
        approvalCount: input.approvals.length,
        durationMs: measureExternalRuntimeTurn(input),
      },
    };
    await attemptStage(runId, "Failed to persist external runtime run journal", () =>
      writeRunJournal(this.#parts.stores.stepJournalStore, record),
    );
  }

  /** The conversation remembers who went on with it last. */
  async persistExternalRuntimeThreadMetadata(
    input: ExternalRuntimeTurnPersistenceInput,
    hasAssistantText: boolean,
  ): Promise<void> {
    const { executionId, threadId, externalRuntimeInstanceId, model } = input;
    const news = {
      executionTargetType: "external_runtime",
      externalRuntimeProvider: input.providerKind,
      externalRuntimeInstanceId,
      externalRuntimeModel: model ?? null,
      lastExternalRunId: input.runId,
      lastExternalExecutionId: executionId,
      lastExternalTerminalReason: input.terminalReason,
      lastExternalStatus: input.status,
    };
    const { threadManager, messageStore } = this.#parts.stores;
    // Declared outside the stage because the callback below may replace it and the event needs the
    // value that was stored. If the update fails before that, the event carries this one.
    let _model = nameOutsideModel(externalRuntimeInstanceId, model);
    const title = await attemptStage(
      executionId,
      "External runtime thread metadata update failed",
      async () => {
        // Decides by the metadata as the update finds it, so a model chosen while the answer was
        // under way isn't overwritten.
        await threadManager.updateMetadata(threadId, (stored) => {
          // It was kept before the answer began, and somebody may have chosen another one since.
          _model = filledTextOf(stored._model) ?? _model;
          return { ...news, _model };
        });
        // A first turn leaves a question and an answer, so up to 2 messages, or 1 if there was no
        // text. After a second full turn there are 4, and no title is given. This holds only once
        // question and answer have been written.
        const isFirstTurn = (await messageStore.getMessageCount(threadId)) <= (hasAssistantText ? 2 : 1);
        // A conversation marked as named keeps its title, even on the first turn.
        const isNamed = (await threadManager.get(threadId))?.metadata.isNamed;
        const name = isFirstTurn && !isNamed ? titleFromPrompt(input.userPrompt) : undefined;
        if (name) await threadManager.updateTitle(threadId, name);
        // Handed out so that the event can carry the title. If anything in this stage throws, it
        // is undefined and the event goes without one.
        return name;
      },
    );
    // Published even if the stage failed: listeners still learn who answered last.
    const metadata = { ...news, _model };
    const change = { threadId, ...(title && { title }), metadata, model: _model };
    this.#parts.publisher.publish(AgentEventType.THREAD_UPDATED, change);
  }

  /** An answer may cite what an earlier one has found. */
  async #findSources(
    { executionId, threadId, tools }: ExternalRuntimeTurnPersistenceInput,
    text: string,
  ): Promise<CitationProjection | undefined> {
    const own = mergeCitationProjections(tools);
    const earlier = await attemptStage(executionId, "Failed to find sources of earlier answers", () =>
      findEarlierSources(threadId, this.#parts.stores, text, own?.citationMap),
    );
    // With nothing to add, the turn's own projection is returned as it is, which may be undefined.
    if (!earlier || Object.keys(earlier).length === 0) return own;
    // The turn's own sources are spread last: where both know a handle such as "B3", its own entry
    // wins.
    return { ...own, citationMap: { ...earlier, ...own?.citationMap } };
  }

  async #persistAskedQuestion(
    input: ExternalRuntimeTurnPersistenceInput,
  ): Promise<MessagePosition | undefined> {
    const { executionId, threadId, userPrompt: prompt, startedAt: askedAt, attachments } = input;
    const find = () => this.#parts.stores.messageStore.getMessage(threadId, questionIdOf(executionId));
    // A failed lookup looks like a question that isn't there, so the attachments are then passed
    // along.
    const known = await attemptStage(executionId, "Failed to look for the question", find);
    // One that is there already knows where its files are kept.
    return this.persistExternalQuestion({
      executionId,
      threadId,
      prompt,
      askedAt,
      ...(!known && attachments && { attachments: [...attachments] }),
    });
  }

  async #persistAnswer(
    input: ExternalRuntimeTurnPersistenceInput,
    text: string,
    step: AgentStep,
    question: MessagePosition | undefined,
  ): Promise<void> {
    const { executionId, threadId, vaultId, terminalReason, externalRuntimeInstanceId } = input;
    const isFinished = input.status === "completed";
    // Called for every status, with isFinished telling a completed answer from one that broke off.
    const notes = await writeAnswer(this.#parts, {
      executionId,
      threadId,
      vaultId,
      text,
      steps: [step],
      name: "external assistant message",
      question,
      stepIndex: 0,
      isFinished,
    });
    // A turn that failed, was cancelled or has no text isn't announced as a completed stream.
    if (!isFinished || !text) return;
    // The terminal reason goes out under two names, and the text as both content and finalText.
    const news = {
      executionId,
      content: text,
      finalText: text,
      terminalReason,
      finishReason: terminalReason,
      durationMs: measureExternalRuntimeTurn(input),
      externalRuntimeProvider: input.providerKind,
      externalRuntimeInstanceId,
      ...(notes.ir && { ir: notes.ir }),
    };
    this.#parts.publisher.publish(AgentEventType.STREAM_COMPLETE, news, DEFAULT_AGENT_ID);
  }
}
