/*
 * Has a model grade an earlier agent run and turns its reply into a score and a letter. For an
 * agent, enterConversation checks the run twice: while the approval text is built, and again when
 * execute starts. Then the run's events become evidence, evidence and rubric become two prompts,
 * and the reply is parsed and averaged. An unknown rubric or a second failed attempt ends in an F
 * verdict that carries the reason, not in an error.
 */
import { z } from "zod";
import type { ApprovalText } from "../../../../../shared/actions/approval-payload.ts";
import { areStepsKnown } from "../../../../../shared/agent/are-steps-known.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import { ImpossibleCallError } from "../../action-registry/impossible-call-error.ts";
import { explanationOf } from "../../agent/errors/failure.ts";
import type { QueryEventDto } from "../../event-store/event-records.ts";
import { buildJudgeSystemPrompt, buildJudgeUserPrompt } from "./judge-prompts.ts";
import {
  AgentEvalJudgeOutputSchema,
  aggregateDimensions,
  buildParseFailureFallback,
  type JudgeVerdict,
  parseJudgeResponse,
  scoreToGrade,
} from "./judge-verdict.ts";
import { findRubric } from "./rubrics.ts";
import { gatherEvidence } from "./run-evidence.ts";

/**
 * Filled in while the input is parsed, so the approval text can name the model even when the
 * caller left it out.
 */
export const DEFAULT_JUDGE_MODEL = "gpt-5.5";
/**
 * Counts the first call too: 2 allows one repeat.
 */
const ATTEMPTS = 2;
/** The same run gets the same grade, as far as models can be held to that. */
const REPEATABLE = { temperature: 0, seed: 42 };

/**
 * Any rubricId that isn't empty passes here. Whether it is known turns out in execute, which
 * answers an unknown one with a failed verdict.
 */
export const AgentEvalJudgeInputSchema = z.object({
  runId: z.string().min(1).describe("The id of the run to grade"),
  rubricId: z.string().min(1).describe("What it is graded by"),
  judgeModel: z
    .string()
    .min(1)
    .default(DEFAULT_JUDGE_MODEL)
    .describe("The model that grades, which should not be the one that answered"),
});

export interface JudgeCall {
  readonly model: string;
  readonly systemPrompt: string;
  readonly userPrompt: string;
  readonly temperature: number;
  readonly seed: number;
  readonly abortSignal?: AbortSignal | undefined;
}

export interface JudgeName {
  readonly name: string;
  /**
   * Missing for a local model and for one that couldn't be found; describeReading then does
   * without the name.
   */
  readonly maker?: string | undefined;
  /** Whether it runs on the user's computer. */
  readonly isLocal: boolean;
}

/**
 * What the action needs of a model. A rejected call counts as a failed attempt, just like a reply
 * that can't be parsed.
 */
export interface Judge {
  /** Gives what the model replies. */
  call(call: JudgeCall): Promise<string>;
  describeModel(modelId: string): Promise<JudgeName>;
}

export interface JudgeParts {
  /**
   * The run's id serves as the correlation id. The events have to come in their order, since
   * gatherEvidence takes the first question and the last answer.
   */
  readonly store: { getEventsByCorrelationDto(runId: string): readonly QueryEventDto[] };
  readonly caller: Judge;
  /** The title of the conversation in which an agent works. Nothing where the run belongs to another one. */
  readonly findOwnConversation: (
    runId: string,
    invocation: ActionInvocationContext,
  ) => Promise<string | undefined>;
}

export function createAgentEvalJudgeAction(parts: JudgeParts): ActionDefinition {
  const { store, caller } = parts;
  return defineAction({
    id: "agent.eval.judge",
    name: "LLM-as-Judge Eval Scoring",
    description:
      'Score an earlier agent run against a pinned rubric, such as "research-answer-quality-v1": loads the run\'s event chain, builds a prompt from the rubric and calls a judge model at temperature 0. Gives a score and a rationale for each dimension and for the whole. Use it for a quality grade of a completed run.',
    forPeople: {
      name: "Check an earlier answer",
      purpose: "Have a model that you have set up say how good an answer was",
    },
    domain: "agent",
    inputSchema: AgentEvalJudgeInputSchema,
    outputSchema: AgentEvalJudgeOutputSchema,
    // The prompt carries the answer, which can hold anything that is in the vault.
    surfaces: ["in-app"],
    sideEffectClass: "read",
    trustLevel: "sandboxed",
    vaultScoped: false,
    requiresApproval: false,
    hitl: { agent: "required" },
    tags: ["agent", "observability", "eval", "judge", "read"],
    // Checks before it describes: if enterConversation throws, no approval text comes about and
    // the user isn't asked about a call that can't succeed.
    buildApprovalPayload: async ({ runId, judgeModel }, invocation) => {
      const conversation = await enterConversation(parts, runId, invocation);
      return describeReading(conversation, await caller.describeModel(judgeModel));
    },
    async execute({ runId, rubricId, judgeModel: model }, invocation) {
      const { ctx, surface, abortSignal } = invocation;
      // Checked again, since the run's events may have changed after the approval text was built.
      // A call that doesn't act for an agent isn't bound to one conversation.
      if (actsForAnAgent(ctx.type, surface)) await enterConversation(parts, runId, invocation);
      const rubric = findRubric(rubricId);
      // Ends before the events are read or a model is called. Without a rubric there are no
      // dimension names, so the verdict lists none.
      if (!rubric) return buildParseFailureFallback({ dimensions: [] }, `unknown-rubric: ${rubricId}`);
      const evidence = gatherEvidence(store.getEventsByCorrelationDto(runId));
      // Built once, so the second attempt sends the same prompts and settings as the first.
      const call = {
        model,
        ...REPEATABLE,
        abortSignal,
        systemPrompt: buildJudgeSystemPrompt(rubric.id, rubric.dimensions),
        userPrompt: buildJudgeUserPrompt(evidence),
      };
      let reason = "";
      for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
        // Stands outside the try: an abort noticed here rejects execute instead of being noted as
        // a reason and followed by another call.
        abortSignal?.throwIfAborted();
        try {
          return toVerdict(parseJudgeResponse(await caller.call(call)));
        } catch (error) {
          // Overwrites the earlier reason, so the verdict tells of the last failure only.
          reason = explanationOf(error);
        }
      }
      return buildParseFailureFallback(rubric, reason);
    },
  });
}

/** Gives the title of the conversation. */
async function enterConversation(
  { findOwnConversation, store }: JudgeParts,
  runId: string,
  invocation: ActionInvocationContext,
): Promise<string> {
  // Undefined alone means that the run belongs elsewhere; a conversation with an empty title would
  // still pass.
  const conversation = await findOwnConversation(runId, invocation);
  if (conversation === undefined) {
    throw new ImpossibleCallError("Only earlier answers of this conversation can be checked");
  }
  // Follows the ownership check, so a run of another conversation is refused without a word about
  // what is still stored of it.
  if (!areStepsKnown(store.getEventsByCorrelationDto(runId))) {
    throw new ImpossibleCallError(
      "This answer can’t be checked any more: what was done for it is no longer known",
    );
  }
  return conversation;
}

function describeReading(conversation: string, { name, maker, isLocal }: JudgeName): ApprovalText {
  return {
    action: "Check an earlier answer",
    summary: "A model would read a question and its answer, and say how good the answer is.",
    inputSummary: [
      { label: "Conversation", value: conversation },
      { label: "Model", value: maker ? `${name} (${maker})` : name },
    ],
    impact: isLocal
      ? "Nothing leaves this computer."
      : `What it reads is sent to ${maker ?? "its maker"}, which may charge you for it.`,
  };
}

/**
 * Score and grade come from the dimensions, not from the judge: 1, 0.75, 0.75 and 0.5 give 0.75
 * and so a C.
 */
function toVerdict({ dimensions, overall_rationale }: ReturnType<typeof parseJudgeResponse>): JudgeVerdict {
  const score = aggregateDimensions(dimensions);
  return { score, grade: scoreToGrade(score), dimensions, overall_rationale };
}
