/*
 * Writes a run of the assistant into its conversation, stage by stage: question, answer, ordered
 * parts, journal, usage and title. persistChatResult leads through them, after it has taken the
 * answer's text from the last message and made sure that the conversation still exists. A stage
 * that fails doesn't stop the next, so each has to cope with what an earlier one couldn't write.
 * The order matters, since the answer is placed by its question and the title depends on the
 * answers already stored. Turns of external runtimes go to an ExternalTurnKeeper built from the
 * same parts.
 */
import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { titleFromPrompt } from "../../../../../../shared/agent/title-from-prompt.ts";
import { answerIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import type { RunArtifactStore } from "../../jobs/run-artifact-store.ts";
import type { MessagePosition } from "../../memory/history/message-position.ts";
import { buildTurnPartsFromSteps } from "../../memory/parts/build-turn-parts-from-steps.ts";
import type { EngineStores } from "../engine-stores.ts";
import type { LiveAnswers } from "../live-answers.ts";
import type { RunResult } from "../steps/run-result.ts";
import { attemptStage } from "./attempt-stage.ts";
import { chooseTurnParts } from "./choose-turn-parts.ts";
import { describeUsage } from "./describe-usage.ts";
import type { ExternalRuntimeTurnPersistenceInput } from "./external-runtime-turn.ts";
import { ExternalTurnKeeper, type ExternalTurnKeeperParts } from "./external-turn-keeper.ts";
import { isConversationGone } from "./is-conversation-gone.ts";
import { readAnswerText } from "./read-answer-text.ts";
import type { ChatTurn, ChatTurnKeeper } from "./turn-keeper-type.ts";
import { writeAnswer } from "./write-answer.ts";
import { writeAttemptJournal } from "./write-attempt-journal.ts";
import { type Question, writeQuestion } from "./write-question.ts";

export interface TurnKeeperParts extends ExternalTurnKeeperParts {
  /**
   * Gives the parts as the user has seen them, which can include thoughts that the journal steps
   * lack.
   */
  readonly answers: Pick<LiveAnswers, "getLatestParts">;
  /** Knows what each conversation has cost. */
  readonly runArtifacts?: Pick<RunArtifactStore, "recordUsage">;
}

interface EndedTurn extends ChatTurn {
  readonly result: RunResult;
  /** Empty where the assistant has said nothing. */
  readonly text: string;
}

/** Keeps what is asked and answered in conversations, with how each answer came about. */
export class TurnKeeper implements ChatTurnKeeper {
  readonly #parts: TurnKeeperParts;
  readonly #external: ExternalTurnKeeper;

  constructor(parts: TurnKeeperParts) {
    this.#parts = parts;
    this.#external = new ExternalTurnKeeper(parts);
  }

  async hasAnswer(executionId: string): Promise<boolean> {
    const { messageStore } = this.#parts.stores;
    const find = () => messageStore.hasAny([answerIdOf(executionId)]);
    // A lookup that fails counts as no answer, so the question is answered rather than dropped. An
    // unfinished answer is stored under another id and isn't found here.
    return (await attemptStage(executionId, "Failed to look for an earlier answer", find)) ?? false;
  }

  async persistQuestion(turn: ChatTurn): Promise<MessagePosition | undefined> {
    // persistChatResult calls this again, so a question whose first write failed gets another
    // chance before its answer is written.
    return attemptStage(turn.executionId, "Failed to persist user message", () =>
      writeQuestion(this.#parts.stores.messageStore, turn),
    );
  }

  async persistChatResult(
    executionId: string,
    agentId: string,
    threadId: string,
    vaultId: string,
    prompt: string,
    result: RunResult,
  ): Promise<void> {
    const text = readAnswerText(result.state.messages);
    const turn: EndedTurn = { executionId, agentId, threadId, vaultId, prompt, result, text };
    // What was cleared or deleted in the meantime doesn't come back.
    if (await this.#isGone(turn)) return;
    const question = await this.persistQuestion(turn);
    // The question's position is undefined if it couldn't be written. The answer is written even
    // so.
    await this.#persistAnswer(turn, question);
    await attemptStage(executionId, "Failed to persist ordered turn parts", () => this.#persistParts(turn));
    await attemptStage(executionId, "Failed to persist run journal", () => this.#persistJournal(turn));
    await attemptStage(executionId, "Failed to persist usage", () => this.#persistUsage(turn));
    // Comes after the answer is stored, because #nameThread counts the stored answers. A run
    // without words names nothing.
    if (text) {
      await attemptStage(executionId, "Thread title update failed", () => this.#nameThread(turn));
    }
  }

  persistExternalQuestion(question: Question): Promise<MessagePosition | undefined> {
    return this.#external.persistExternalQuestion(question);
  }

  persistExternalRuntimeTurn(input: ExternalRuntimeTurnPersistenceInput): Promise<void> {
    return this.#external.persistExternalRuntimeTurn(input);
  }

  async #isGone({ executionId, threadId }: EndedTurn): Promise<boolean> {
    const look = () => isConversationGone(this.#parts.stores, threadId);
    // If the lookup fails, the conversation is taken to be there, so that the turn isn't lost.
    return (await attemptStage(executionId, "Failed to look for the conversation", look)) ?? false;
  }

  async #persistAnswer(turn: EndedTurn, question: MessagePosition | undefined): Promise<void> {
    const { executionId, agentId, threadId, vaultId, result, text } = turn;
    const { journalSteps: steps, outcome, error } = result;
    // Any outcome but a cancelled one counts as finished if there is no error, also an exhausted
    // budget.
    const isFinished = error === undefined && outcome !== "cancelled";
    // The answer gets the index of the last step: 1 after two steps, 0 after one or none.
    const notes = await writeAnswer(this.#parts, {
      executionId,
      threadId,
      vaultId,
      text,
      steps,
      name: "assistant message",
      question,
      // An answer can end before its first step.
      stepIndex: Math.max(steps.length - 1, 0),
      isFinished,
    });
    // Unfinished or empty answers are stored as far as there is something to store, but listeners
    // aren't told that the stream is complete.
    if (!isFinished || !text) return;
    const answer = { executionId, content: text, finalText: text, ...(notes.ir && { ir: notes.ir }) };
    this.#parts.publisher.publish(AgentEventType.STREAM_COMPLETE, answer, agentId);
  }

  async #persistParts({ executionId, threadId, result }: EndedTurn): Promise<void> {
    const { stores, answers } = this.#parts;
    const { journalSteps, closingWords } = result;
    // The closing words belong to no step, so they are handed over separately. Without them the
    // parts would end before the message does.
    const recorded = buildTurnPartsFromSteps(executionId, journalSteps, closingWords);
    const parts = chooseTurnParts(answers.getLatestParts(executionId), recorded);
    await stores.messagePartsStore.writeParts(threadId, parts);
  }

  async #persistUsage(turn: EndedTurn): Promise<void> {
    const usage = describeUsage(turn);
    // Does nothing if there is no usage to describe or if no store for it was given.
    if (usage) await this.#parts.runArtifacts?.recordUsage(usage);
  }

  async #persistJournal({ executionId, agentId, threadId, vaultId, result }: EndedTurn): Promise<void> {
    const { outcome, state, journalSteps: steps } = result;
    const { startedAt, accumulatedUsage: totalUsage, accumulatedCost: totalCost } = state;
    // Taken once, so that the end of the run and its duration agree.
    const completedAt = Date.now();
    // The totals of this attempt alone. The journal adds them to those of earlier attempts: 0.5
    // after 1.0 makes a cost of 1.5.
    const totals = { totalSteps: steps.length, totalUsage, totalCost };
    await writeAttemptJournal(this.#parts.stores.stepJournalStore, {
      run: {
        runId: executionId,
        agentId,
        threadId,
        vaultId,
        outcome,
        budgetConfig: {},
        startedAt,
        completedAt,
        ...totals,
      },
      steps,
      summary: {
        ...totals,
        toolCallCount: state.toolCallCount,
        approvalCount: state.approvalEscalationCount,
        durationMs: completedAt - startedAt,
      },
    });
  }

  /** After its first answer, however many questions went without one. A name that somebody has given it meanwhile stays. */
  async #nameThread({ threadId, prompt }: EndedTurn): Promise<void> {
    const { stores, publisher } = this.#parts;
    const title = titleFromPrompt(prompt);
    // The answer of this turn is already stored, so a count of 1 means that it is the first.
    if (!title || hasSeveralAnswers(stores, threadId)) return;
    // Read here and not at the start of the run, since somebody may have named the conversation
    // while the answer was being made.
    if ((await stores.threadManager.get(threadId))?.metadata.isNamed) return;
    await stores.threadManager.updateTitle(threadId, title);
    publisher.publish(AgentEventType.THREAD_UPDATED, { threadId, title });
  }
}

function hasSeveralAnswers({ connection }: Pick<EngineStores, "connection">, threadId: string): boolean {
  // Everything that isn't from the user counts as an answer, unfinished ones included.
  const sql = "SELECT count(*) AS count FROM agent_messages WHERE thread_id = ? AND role <> 'user'";
  return (connection.get<{ count: number }>(sql, threadId)?.count ?? 0) > 1;
}
