/*
 * Drives an agent's run as a loop of model calls and tool answers. Each turn waits for the floor,
 * checks abort and budget, plans and admits a call, streams it, pays for it, answers its tool
 * calls and journals the step; a turn that gives no end leads to the next. The run's state is
 * replaced at every update, which is how messages, usage and cost reach the next turn's checks.
 * Errors thrown in a turn are turned into an end in one place, and the end is published before the
 * result is returned.
 */
import type { ModelMessage } from "ai";
import type { ProviderType } from "../../../../../../shared/models/model-info.ts";
import { supposeModelInfo } from "../../../../../../shared/models/model-table.ts";
import type { OTelLoggerAdapter } from "../../../../core/logging/otel-logger-adapter.ts";
import { type BudgetStopReason, checkBudgetLimits } from "../../budgets/check-budget-limits.ts";
import { computeCostWarnings } from "../../budgets/compute-cost-warnings.ts";
import { explainModelFailure } from "../../errors/model-call-error.ts";
import { createNoOutputGeneratedError } from "../../errors/no-output-failure.ts";
import type { RunUsage } from "../../events/run-moments.ts";
import type { StepToolResult } from "../../memory/journal/agent-step.ts";
import type { AdmittedModelCall } from "../../usage/model-expenses.ts";
import { addLastWords, PARAGRAPH } from "./add-last-words.ts";
import { announceRun } from "./announce-run.ts";
import { buildJournalStep, type EndedStep } from "./build-journal-step.ts";
import { followApprovals } from "./follow-approvals.ts";
import { callModel, type ModelAnswer } from "./model-call/call-model.ts";
import { composeTurnInterceptors } from "./model-call/compose-turn-interceptors.ts";
import { addUsage } from "./model-call/normalize-model-usage.ts";
import { observeModels, type RunModels } from "./model-call/observe-models.ts";
import { StreamedAnswer } from "./model-call/streamed-answer.ts";
import { toAssistantMessage } from "./model-call/to-assistant-message.ts";
import { type PlannedCall, planModelCall } from "./plan-model-call.ts";
import { publishStepStart } from "./publish-step-start.ts";
import { RunClock } from "./run-clock.ts";
import type { RunConfig } from "./run-config.ts";
import {
  CANCELLED,
  endWithAnswer,
  endWithBudget,
  endWithFailure,
  findClosingWords,
  publishRunEnd,
  type RunEnd,
} from "./run-end.ts";
import type { RunJournalStep, RunResult, RunState } from "./run-result.ts";
import { answerProposedCalls } from "./tool-calls/answer-proposed-calls.ts";
import { countToolCalls } from "./tool-calls/count-tool-calls.ts";
import { listChanges } from "./tool-calls/list-changes.ts";
import { publishToolResult } from "./tool-calls/publish-tool-result.ts";
import { SourceNumbers } from "./tool-calls/source-numbers.ts";
import { StepToolResults } from "./tool-calls/step-tool-results.ts";
import { toToolMessage } from "./tool-calls/to-tool-message.ts";
import type { ModelCallArguments, ModelCallResponse } from "./turn-interceptor.ts";

/** One call of the model, from its start on. */
interface Step extends PlannedCall {
  readonly stepNumber: number;
  /**
   * What the interceptors made of the planned system, messages and tools.
   */
  readonly call: ModelCallArguments;
  /**
   * Settled through #pay, after a whole answer as well as after a broken one.
   */
  readonly expense: AdmittedModelCall;
  /**
   * Fills while the answer comes in, so that a call that breaks off can still be journaled and
   * paid by estimate.
   */
  readonly streamed: StreamedAnswer;
  readonly startedAt: number;
}

// Enough for most answers. What a call really needs is known afterwards.
const EXPECTED_ANSWER_TOKENS = 1000;

/** One run from its first step to its end: the model speaks, its tools answer, until it has said all. */
export class AgentRun {
  readonly #config: RunConfig;
  readonly #logger: OTelLoggerAdapter;
  readonly #clock: RunClock;
  /**
   * Aborts on the caller's signal or on the clock's. Only config.abortSignal tells the two apart
   * afterwards.
   */
  readonly #signal: AbortSignal;
  readonly #interceptors: ReturnType<typeof composeTurnInterceptors>;
  readonly #steps: RunJournalStep[] = [];
  readonly #earlierCalls = new Set<string>();
  readonly #sourceNumbers: SourceNumbers;
  readonly #startedAt = Date.now();
  /**
   * Replaced by a new object at each update, so a reference taken earlier keeps the old values.
   */
  #state: RunState;
  /**
   * Set by a whole answer, or by a broken one of which something had arrived.
   */
  #hasBegunToAnswer = false;

  constructor(config: RunConfig, initialState: RunState, logger: OTelLoggerAdapter) {
    this.#config = config;
    this.#logger = logger;
    this.#sourceNumbers = new SourceNumbers(config.lastSourceNumber);
    this.#state = { ...initialState, assembledSystem: config.baseSystemPrompt };
    this.#clock = new RunClock(initialState, config.budgetConfig, config.floor);
    const { abortSignal } = config;
    this.#signal = abortSignal ? AbortSignal.any([abortSignal, this.#clock.signal]) : this.#clock.signal;
    this.#interceptors = composeTurnInterceptors(config.turnInterceptors);
  }

  /**
   * A failure within the steps becomes an end here, so it is published and gives a result like any
   * other end.
   */
  async run(): Promise<RunResult> {
    const { runId, telemetry, budgetConfig } = this.#config;
    const endFollowing = followApprovals(runId, this.#clock, telemetry);
    try {
      announceRun(this.#config, this.#state, this.#startedAt, this.#logger);
      const end = await this.#takeSteps().catch((error: unknown) => this.#fail(error));
      // The waiting may have grown since the last turn took it over.
      this.#update({ waitedMs: this.#clock.waitedMs });
      const { outcome, error } = end;
      const closingWords = this.#endWithLastWords(end);
      // Built only after the last words are added: they replace the state, and this object holds
      // the state of the moment.
      const ended = { state: this.#state, journalSteps: this.#steps };
      const hasBegunToAnswer = this.#hasBegunToAnswer;
      publishRunEnd({ ...ended, telemetry, budgetConfig, startedAt: this.#startedAt, hasBegunToAnswer }, end);
      return {
        outcome,
        ...(error !== undefined && { error }),
        ...(closingWords && { closingWords }),
        ...ended,
      };
    } finally {
      // In the finally block, so that following the approvals and the clock stop on every way out.
      endFollowing();
      this.#clock.stop();
    }
  }

  async #takeSteps(): Promise<RunEnd> {
    // The step is passed as a function because it changes while the models are in use.
    const models = await observeModels(this.#config, () => this.#state.currentStep);
    for (;;) {
      await this.#clock.waitForFloor(this.#config.abortSignal);
      // Looked at after the wait, since the caller may abort during it.
      if (this.#config.abortSignal?.aborted) return CANCELLED;
      this.#update({ waitedMs: this.#clock.waitedMs });
      // Comes before every call, the first included, so an initial state that is already over its
      // budget ends the run without a call.
      const { reason } = checkBudgetLimits(this.#config.budgetConfig, this.#state);
      const end = reason ? this.#stopForBudget(reason) : await this.#takeStep(models);
      if (end) return end;
    }
  }

  /** Gives nothing as long as the run goes on. */
  async #takeStep(models: RunModels): Promise<RunEnd | undefined> {
    const step = await this.#beginStep();
    // Only an end has an outcome, so its presence tells that no call is to be made.
    if ("outcome" in step) return step;
    const answer = await callModel(step.call, {
      model: models.for(step.toolPlan.strategy),
      abortSignal: this.#signal,
      streamed: step.streamed,
      isStreamed: this.#config.telemetry !== undefined,
    }).catch((error: unknown) => this.#breakOff(step, error));
    if ("outcome" in answer) return answer;
    this.#hasBegunToAnswer = true;
    // Date.now() can go backwards when the system's time is set, hence the lower bound of 0.
    const latencyMs = Math.max(Date.now() - step.startedAt, 0);
    // Paid before the interceptors and the tools have their turn, so that the cost is in the state
    // even if one of them throws.
    const cost = await this.#pay(step, answer.response.usage);
    const response = await this.#interceptors.runAfterModelCall(answer.response, step.call);
    const { proposedToolCalls: calls, responseText } = response;
    // Has to enter the messages before the tools answer, since a tool message follows the
    // assistant message whose calls it answers.
    if (calls.length > 0 || responseText !== null) this.#say(toAssistantMessage(answer, response));
    const toolResults = await this.#answerCalls(step, response, answer.providerResults);
    this.#record(step, { response, toolResults, latencyMs, cost, commitStatus: "committed" });

    // A provider that has searched for tools itself can already have gone on to the answer.
    if (calls.some(({ toolCallId }) => !answer.providerResults.has(toolCallId))) return undefined;
    // From here on no call waits for the model: there were none, or the provider answered them
    // all. Text then ends the run, even an empty one, as only null counts as none. Calls without
    // text lead to another turn, and neither calls nor text is a failure.
    if (responseText !== null) return endWithAnswer(response.finishReason);
    if (calls.length > 0) return undefined;
    throw this.#describeSilence(step, response);
  }

  /**
   * Plans, lets the interceptors change the call, and only then asks for its admission. The step
   * number is raised last, so a call refused for its budget takes no number and publishes no
   * start.
   */
  async #beginStep(): Promise<Step | RunEnd> {
    const { budgetConfig, expenses, agentId, telemetry, modelInfo } = this.#config;
    const planned = planModelCall(this.#config, this.#state.messages);
    const { toolPlan, system, messages, estimate } = planned;
    const call = await this.#interceptors.runBeforeModelCall({
      system,
      messages,
      tools: toolPlan.modelTools,
    });
    const { modelId: id } = toolPlan.decision;
    const provider = toolPlan.decision.provider as ProviderType;
    // A prompt estimated at 3000 tokens is put forward as 3000 and 1000 for the answer; settling
    // later replaces this guess with the real usage.
    const expectedUsage = {
      promptTokens: estimate.contextPromptTokenEstimate,
      completionTokens: EXPECTED_ANSWER_TOKENS,
    };
    const expense = expenses.begin(
      {
        actor: { type: "agent", id: agentId },
        model: modelInfo ?? supposeModelInfo(provider, id),
        expectedUsage,
      },
      { budget: budgetConfig, run: this.#state },
    );
    if (expense.stopReason) return this.#stopForBudget(expense.stopReason);

    const stepNumber = this.#state.currentStep + 1;
    this.#update({ currentStep: stepNumber, assembledSystem: call.system });
    publishStepStart(this.#config, this.#state, planned, call);
    const streamed = new StreamedAnswer({ telemetry, stepNumber, metaToolNames: toolPlan.metaToolNames });
    return { ...planned, stepNumber, call, expense, streamed, startedAt: Date.now() };
  }

  /** A call that brings no whole answer. What the user has seen of it stays. */
  async #breakOff(step: Step, error: unknown): Promise<RunEnd> {
    const { streamed, estimate, startedAt } = step;
    // Read before anything is awaited: the signal could abort during the payment, and a failure of
    // the model would then pass for a stop.
    const isStopped = this.#signal.aborted;
    this.#hasBegunToAnswer ||= streamed.hasBegun;
    // No usage was reported for a broken call, so estimates stand in: 3000 for the prompt and 120
    // streamed make 3120 in total.
    const promptTokens = estimate.contextPromptTokenEstimate;
    const completionTokens = streamed.tokenEstimate;
    const usage = { promptTokens, completionTokens, totalTokens: promptTokens + completionTokens };
    // Nobody charges for what was refused. All else leaves a step, as everything does that is paid for.
    const isCharged = streamed.hasBegun || isStopped;
    // The expense is settled in either case; without usage the token counts of the state stay as
    // they are.
    const cost = await this.#pay(step, isCharged ? usage : undefined);
    if (isCharged) {
      // No tool ran for these calls, yet each gets a result, so that the journal holds no call
      // without an answer.
      const toolResults = new StepToolResults(streamed.calls);
      toolResults.fillMissingToolResults(0, 0, "The answer broke off before the tool was called");
      const { metaToolNames } = step.toolPlan;
      // Results of meta tools are kept in the journal but not published.
      for (const result of toolResults.all.filter(({ toolName }) => !metaToolNames.includes(toolName))) {
        publishToolResult(this.#config.telemetry, step.stepNumber, result);
      }
      const finishReason = isStopped ? "aborted" : "error";
      // The broken answer goes into the journal and not into the messages; #endWithLastWords takes
      // its text from there. A stopped step counts as committed, a failed one as rolled back.
      this.#record(step, {
        response: {
          responseText: streamed.text || null,
          finishReason,
          usage,
          proposedToolCalls: streamed.calls,
        },
        toolResults: toolResults.all,
        latencyMs: Math.max(Date.now() - startedAt, 0),
        cost,
        commitStatus: isStopped ? "committed" : "rolled_back",
      });
    }
    // A model that ends together with the application has not failed: its answer begins anew.
    await this.#clock.waitForFloor(this.#config.abortSignal);
    if (this.#config.abortSignal?.aborted) return CANCELLED;
    // The caller's abort is ruled out by now, so it was the clock that stopped the call. Were the
    // order reversed, a cancelled run would be told as one out of time.
    if (isStopped) return this.#stopForBudget("max_wall_clock_reached");
    const { provider: providerId, modelId } = step.toolPlan.decision;
    throw explainModelFailure(error, { providerId, modelId });
  }

  async #pay({ expense }: Step, usage: RunUsage | undefined): Promise<number> {
    const cost = await expense.settle(usage);
    // Read after the await, so that the sums build on the state as it is now.
    const { accumulatedUsage, accumulatedCost } = this.#state;
    this.#update({
      accumulatedUsage: usage ? addUsage(accumulatedUsage, usage) : accumulatedUsage,
      accumulatedCost: accumulatedCost + cost,
    });
    const { budgetConfig, telemetry } = this.#config;
    // Computed after the update, so this call's cost is included: 0.30 spent before and 0.05
    // settled are judged as 0.35.
    for (const warning of computeCostWarnings(budgetConfig, this.#state)) {
      telemetry?.publishBudgetWarning(warning);
    }
    return cost;
  }

  async #answerCalls(
    { stepNumber, toolPlan }: Step,
    { proposedToolCalls: calls }: ModelCallResponse,
    providerResults: ModelAnswer["providerResults"],
  ): Promise<StepToolResult[]> {
    const { tools, telemetry, receiptStore } = this.#config;
    const { resolvedTools, messages } = this.#state;
    const results = await answerProposedCalls({
      calls,
      providerResults,
      toolPlan,
      tools,
      telemetry,
      resolvedTools,
      messages,
      stepNumber,
      signal: this.#signal,
      sourceNumbers: this.#sourceNumbers,
      receiptStore,
    });
    // What the provider answered itself gets no tool message and is not counted, but stays in the
    // returned results for the journal.
    const own = results.filter(({ toolCallId }) => !providerResults.has(toolCallId));
    // Meta tools are answered like others, yet they do not count as tool calls of the run.
    const called = own.filter(({ toolName }) => !toolPlan.metaToolNames.includes(toolName));
    const counting = { calls, earlierCalls: this.#earlierCalls, catalog: tools.catalog };
    this.#update({
      ...countToolCalls(this.#state, called, counting),
      approvalEscalationCount: this.#clock.questionCount,
    });
    if (own.length > 0) this.#say(await toToolMessage(calls, own, toolPlan, resolvedTools));
    return results;
  }

  #record(
    { stepNumber, call, toolPlan, startedAt }: Step,
    outcome: Omit<EndedStep, "stepNumber" | "call" | "model" | "startedAt">,
  ): void {
    const { provider, modelId } = toolPlan.decision;
    const model = { model: modelId, provider };
    this.#steps.push(buildJournalStep({ stepNumber, call, model, startedAt, ...outcome }));
    const { response, latencyMs, cost: costUsd } = outcome;
    const { usage, finishReason, proposedToolCalls } = response;
    // Counts all that the model proposed, including meta tools and calls the provider answered, so
    // it can exceed what #answerCalls adds to the state.
    const toolCallCount = proposedToolCalls.length;
    this.#config.telemetry?.publishStepFinished({
      stepNumber,
      usage,
      finishReason,
      latencyMs,
      toolCallCount,
      costUsd,
    });
  }

  /**
   * Serves the check before a step, an admission that is refused and a call that the clock
   * stopped.
   */
  #stopForBudget(reason: BudgetStopReason): RunEnd {
    this.#logger.info("Agent run has used up its budget", { reason });
    return endWithBudget(reason, this.#config.budgetConfig);
  }

  /**
   * Only builds the error; #takeStep throws it, and run turns it into an end through #fail.
   */
  #describeSilence({ toolPlan }: Step, { finishReason, usage }: ModelCallResponse): Error {
    const { provider: providerId, modelId } = toolPlan.decision;
    const { threadId } = this.#config;
    return createNoOutputGeneratedError({ providerId, modelId, threadId, finishReason, ...usage });
  }

  #fail(error: unknown): RunEnd {
    // The end is told whether the run has counted any write action, since a failure does not take
    // those back.
    return endWithFailure(error, this.#state.writeActionCount > 0);
  }

  /** Gives what the run adds to the model's words. */
  #endWithLastWords(end: RunEnd): string | undefined {
    const { tools, telemetry } = this.#config;
    // Reads the changes from the journal, so every step must be recorded before this.
    const addition = findClosingWords(end, listChanges(this.#steps, tools.catalog));
    // Needed without an addition too: it puts the last spoken text at the end where tools have
    // answered since.
    this.#update({ messages: addLastWords(this.#state.messages, this.#steps, addition) });
    if (!addition) return undefined;
    // The window already has the model's words, so only the addition is sent, with the same break
    // that addLastWords puts between the two.
    const closingWords = PARAGRAPH + addition;
    telemetry?.publishTextDelta(closingWords, "closing-words");
    return closingWords;
  }

  #say(message: ModelMessage): void {
    // A new array, so that a list handed out earlier, such as the one given to the tools, does not
    // grow.
    this.#update({ messages: [...this.#state.messages, message] });
  }

  #update(changes: Partial<RunState>): void {
    this.#state = { ...this.#state, ...changes };
  }
}
