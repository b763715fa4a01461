/*
 * Takes one chat job from its input to a persisted result. The question is stored first, then the
 * agent is looked up, telemetry is registered under the job's id, and the run is prepared and
 * handed to the step engine. That one id serves as execution id and run id throughout. What comes
 * back gets further citations merged into its first journal step before it is persisted, and an
 * error that it carries is thrown only after that. Scope, guard, draft and publisher each live for
 * one run and are given up in finally steps.
 */
import { whileAwaited } from "../../../../core/events/awaited-work.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { rejectOnAbort } from "../../../../libs/reject-on-abort.ts";
import { sanitizeErrorText } from "../../../../libs/sanitize-error-text.ts";
import { registerRunPublisher, unregisterRunPublisher } from "../../../action-registry/run-publishers.ts";
import type { ResolvedAgent } from "../../agents/resolved-agent.ts";
import { KestruneBusIntegration } from "../../events/kestrune-bus-integration.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import { resolveAgentForChatRun } from "../../runs/resolve-agent-for-chat-run.ts";
import type { RunFloor } from "../jobs/job-manager.ts";
import type { RunResult } from "../steps/run-result.ts";
import { attemptStage } from "../turns/attempt-stage.ts";
import { readAnswerText } from "../turns/read-answer-text.ts";
import { AnswerDraft } from "./answer-draft.ts";
import { type ChatJobInput, readChatJobInput } from "./chat-job-input.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";
import { ClosedSourceGuard } from "./closed-source-guard.ts";
import { describeAttachments } from "./describe-attachments.ts";
import { findEarlierSources } from "./earlier-sources.ts";
import {
  type ExternalHistory,
  type ExternalHistoryOptions,
  hydrateExternalHistory,
} from "./hydrate-external-history.ts";
import { type CitationProjection, mergeCitationProjections } from "./merge-citation-projections.ts";
import { type PreparedChatRun, prepareChatRun } from "./prepare-chat-run.ts";

/** Answers the user's messages, one run for each. */
export class ChatRunner {
  readonly #parts: ChatRunnerParts;

  constructor(parts: ChatRunnerParts) {
    this.#parts = parts;
  }

  /** Fails as the answer fails. Whoever stops it is told of no failure. */
  async executeChatJob(
    job: Pick<AgentJob, "id" | "input">,
    signal: AbortSignal,
    floor?: RunFloor,
  ): Promise<void> {
    const { turnKeeper } = this.#parts;
    const { id: executionId } = job;
    const input = readChatJobInput(job);
    // The application may have ended between the answer and the end of its job.
    if (await turnKeeper.hasAnswer(executionId)) return;
    // Stored before the agent is looked up, so a job whose agent is missing still leaves its
    // question in the conversation. No resolution is passed on here, so the described attachments
    // have neither a grantId nor canBeReadOn yet.
    const question = await turnKeeper.persistQuestion({
      executionId,
      ...input,
      attachments: describeAttachments(input.attachmentRefs),
    });
    // Kept as a promise, whose failure allSettled swallows for now. It is awaited again inside the
    // try, so that a missing agent is published as a failed run and not thrown before there is any
    // telemetry.
    const finding = this.#findAgent(input.agentId);
    // Whatever is told of a run names the versions of its agent, which has to be read before.
    await Promise.allSettled([finding]);
    const telemetry = this.#followRun(executionId, input);
    const startedAt = Date.now();
    registerRunPublisher(executionId, telemetry);
    try {
      const chat = { executionId, input, question, telemetry, signal, floor, agent: await finding };
      // Others wait for their turn, whatever this one waits for.
      const run = await rejectOnAbort(signal, () => prepareChatRun(this.#parts, chat));
      const { stores, answers } = this.#parts;
      const getParts = () => answers.getParts(executionId);
      const draft = new AnswerDraft(stores, { executionId, threadId: input.threadId, question, getParts });
      // The draft ends whether the run succeeds or fails, and finally waits for what end()
      // returns. So the draft is over before the result is persisted. A rejection from end() would
      // take the place of the result.
      const result = await whileAwaited(() => this.#run(run)).finally(() => draft.end());
      const { agentId, threadId, vaultId, prompt } = input;
      await turnKeeper.persistChatResult(executionId, agentId, threadId, vaultId, prompt, result);
      // Comes after persisting, so a failed answer is on record before the job fails. The catch
      // below sees this error too.
      if (result.error !== undefined) throw result.error;
    } catch (error) {
      // A run whose telemetry has already ended must not get a second end. This covers failures
      // that come earlier, such as an agent that was not found or a preparation that threw.
      if (!telemetry.hasEnded) publishEarlyEnd(telemetry, error, signal, Date.now() - startedAt);
      // After an abort the method resolves, whatever was thrown. Every other error reaches the
      // caller unchanged.
      if (!signal.aborted) throw error;
    } finally {
      unregisterRunPublisher(executionId);
    }
  }

  /** What a program outside is told of a conversation that it goes on with. */
  hydrateThreadHistoryWithReceipt(
    threadId: string,
    options: ExternalHistoryOptions = {},
  ): Promise<ExternalHistory> {
    return hydrateExternalHistory(threadId, options, this.#parts.stores);
  }

  async #findAgent(agentId: string): Promise<ResolvedAgent> {
    const agent = await resolveAgentForChatRun(this.#parts.registry, agentId);
    if (!agent) throw new Error(`Agent not found: ${agentId}`);
    return agent;
  }

  #followRun(executionId: string, { agentId, threadId }: ChatJobInput): KestruneBusIntegration {
    const { eventBus, runMode, publisher } = this.#parts;
    // In refs the version info is spread after runMode and before threadId, so it could replace
    // the first of them but not the second.
    return new KestruneBusIntegration({
      eventBus,
      executionId,
      runId: executionId,
      agentId,
      refs: { runMode, ...publisher.resolveVersionInfo(agentId), threadId },
      toolResultsPublishedByBridge: true,
    });
  }

  async #run({ config, state, scope, collection }: PreparedChatRun): Promise<RunResult> {
    const { runId, threadId, vaultId } = config;
    const { scopeParams: effectiveScopeParams, scopeAuthority } = scope;
    // Only null and undefined give null: a project id of 12 becomes "12", and 0 would become "0".
    const projectId = effectiveScopeParams.projectId?.toString() ?? null;
    const endScope = this.#parts.runScopes?.begin(runId, {
      vaultId,
      threadId,
      projectId,
      scopeAuthority,
      effectiveScopeParams,
      model: { modelId: config.model.modelId, providerId: config.modelInfo?.provider },
    });
    // Made before the engine starts, as it hears only of closings that happen while it is
    // subscribed. It remembers withheld calls, so each run needs its own.
    const guard = new ClosedSourceGuard(this.#parts.eventBus, config.tools.catalog);
    const turnInterceptors = [...(config.turnInterceptors ?? []), guard];
    try {
      const result = await this.#parts.stepEngine.run({ ...config, turnInterceptors }, state);
      // No tool has shown the collection.
      const withCollection = addSources(result, collection?.selected ? collection : undefined);
      // The await keeps the scope and the guard until the earlier sources are found. With a bare
      // return, the finally block would run before that.
      return await this.#addEarlierSources(withCollection, config);
    } finally {
      guard.stop();
      endScope?.();
    }
  }

  /** An answer may cite what an earlier one has found. */
  async #addEarlierSources(
    result: RunResult,
    { runId, threadId }: PreparedChatRun["config"],
  ): Promise<RunResult> {
    // The first step already contains the sources of a selected collection here, so they count as
    // the answer's own and are not searched for again.
    const shown = result.journalSteps.map(({ modelResponse }) => ({
      privateMeta: modelResponse.promptProjection,
    }));
    // If the answer names S2 and S7 and the run itself has shown S2, only S7 is looked for in
    // earlier answers.
    const ownSources = mergeCitationProjections(shown)?.citationMap;
    const answer = readAnswerText(result.state.messages);
    const citationMap = await attemptStage(runId, "Failed to find sources of earlier answers", () =>
      findEarlierSources(threadId, this.#parts.stores, answer, ownSources),
    );
    // The map can be undefined as well as empty. In both cases the result stays as it is.
    const isFound = citationMap && Object.keys(citationMap).length > 0;
    return addSources(result, isFound ? { citationMap } : undefined);
  }
}

/** Adds to what a run has shown, which its answer may cite. */
function addSources(result: RunResult, citations: CitationProjection | undefined): RunResult {
  // A run without journal steps has nowhere to put citations and is returned unchanged.
  const [first, ...others] = result.journalSteps;
  if (!first || !citations) return result;
  const { modelResponse } = first;
  const shown = [{ privateMeta: citations }, { privateMeta: modelResponse.promptProjection }];
  const promptProjection = mergeCitationProjections(shown);
  // Step and result are copied, so the objects that the engine returned keep their own projection.
  // Later steps are passed on as they are.
  const step = { ...first, modelResponse: { ...modelResponse, promptProjection } };
  return { ...result, journalSteps: [step, ...others] };
}

function publishEarlyEnd(
  telemetry: KestruneBusIntegration,
  thrown: unknown,
  { aborted }: AbortSignal,
  durationMs: number,
): void {
  // The signal decides, not the error: whatever is thrown after an abort is published as a
  // cancellation.
  if (aborted) {
    telemetry.publishExecutionCancelled({ durationMs, stopCondition: "cancelled" });
  } else {
    const error = sanitizeErrorText(messageOf(thrown));
    telemetry.publishExecutionFailed({ error, durationMs, stopCondition: "error" });
  }
}
