import type { ZodType } from "zod";
import type {
  ActionSurface,
  ActionTier,
  ActionTrustLevel,
  ConcurrencyPolicy,
  Confidence,
  SideEffectClass,
} from "../../../../shared/actions/action-capabilities.ts";
import type { ApprovalPayload, ApprovalText } from "../../../../shared/actions/approval-payload.ts";
import type { PlanPreview, PlanPreviewPayload } from "../../../../shared/actions/plan-preview.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { AnswerForModels } from "../vault-query/tool-results/projected-tool-result.ts";

/** Who asks for an action, and how. */
export interface ActionInvocationContext {
  /** Names this invocation. An action passes it on as `parentExecutionId` when it invokes others. */
  readonly executionId: string;
  /** When it was called, before a person was asked. */
  readonly calledAt: number;
  readonly ctx: ExecutionContext;
  readonly logger: NamedLogger;
  /** How many invocations called each other before this one. */
  readonly depth: number;
  /** Aborts when the caller cancels, and when the action's declared time is over. */
  readonly abortSignal?: AbortSignal;
  readonly parentExecutionId?: string;
  readonly runExecutionId?: string;
  readonly surface?: ActionSurface;
  /** The datastores that the input named, before it was narrowed to those of the caller. */
  readonly requestedDatastoreIds?: readonly number[] | undefined;
  /** The plan that the user saw and allowed: the action works on exactly its blocks. */
  readonly approvedPlanPreview?: PlanPreviewPayload;
  /** What the person read who has just allowed this one invocation. Absent where nobody was asked. */
  readonly approvedCard?: ApprovalPayload;
}

/** Which kinds of actors need a person's approval for every invocation. */
export interface ActionHitlPolicy {
  readonly agent?: "required";
  readonly plugin?: "required";
}

export interface ActionRetryPolicy {
  readonly maxRetries: number;
  readonly backoffMs: number;
  readonly backoffMultiplier: number;
  readonly retryOn: "transient" | "all" | "none";
}

export interface ActionEstimatedCost {
  readonly expectedInputTokens: number;
  readonly expectedOutputTokens: number;
  readonly confidence: Confidence;
}

/** How an action keeps to the datastores that its caller may read. */
export type ActionDataScopePolicy =
  /** Its input has a list of predicates, which is narrowed before the action sees it. */
  | {
      readonly kind: "datastore-predicate";
      readonly field: "scope" | "filter";
      readonly stripProjectPredicate?: boolean;
    }
  /** It sees to that itself. Whoever may read no datastore at all is refused, unless the action reads none. */
  | {
      readonly kind: "custom";
      readonly readsNoDatastore?: boolean;
      /** Refuses agents without a scope: who may read everything calls it with one of all that is open to the AI. */
      readonly needsScope?: boolean;
    };

/** Which callers must name the datastores that they search, in the input's `scope`. */
export interface ActionScopePolicy {
  readonly requiredOnMcp?: boolean;
  readonly requiredOnAgentActor?: boolean;
}

/** The titles under which people find what agents can do. */
export type ToolGroupTitle =
  | "Find and read entries"
  | "Sources and imports"
  | "Files and web pages"
  | "Projects and collections"
  | "Schedules"
  | "Vaults and your data"
  | "Its own work"
  | "More";

/** What people read of an action. Without them, the window turns its name and its description into their words. */
export interface WordsForPeople {
  /** "Open a web page". */
  readonly name?: string;
  /** What it does, in one sentence without its full stop. Who is asked whether it may be done reads this, too. */
  readonly purpose?: string;
  /** What it has done, before "by the assistant": "Renamed". With what, `find-changed-thing.ts` tells. */
  readonly deed?: string;
  /** Without it, its id decides, and those of a new domain are listed under "More". */
  readonly group?: ToolGroupTitle;
}

/** An operation that people, agents, schedules and outside programs can ask for. */
export interface ActionDefinition<Input = unknown, Output = unknown> extends ActionHooks<Input, Output> {
  /** "domain.verb" or "domain.subdomain.verb". */
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly domain: string;
  readonly inputSchema: ZodType<Input>;
  readonly outputSchema: ZodType<Output>;
  readonly hitl?: ActionHitlPolicy;
  readonly vaultScoped?: boolean;
  /** An agent's search for tools goes by these, by the name, the description and the fields of the input. */
  readonly tags?: readonly string[];
  readonly idempotent?: boolean;
  readonly longRunning?: boolean;
  /** It searches, lists or counts. Then agents and AI programs outside can't name fields that its input doesn't have. */
  readonly isQuery?: boolean;
  readonly surfaces?: readonly ActionSurface[];
  /** Agents get it as a tool unless this is false; those of projects, only what `PROJECT_AGENT_TOOL_ALLOWLIST_SET` has. */
  readonly agentExposable?: boolean;
  /** Empty for every tier. */
  readonly tier?: readonly ActionTier[];
  readonly sideEffectClass?: SideEffectClass;
  readonly trustLevel?: ActionTrustLevel;
  /** Whether each invocation waits for a person, or which ones do. */
  readonly requiresApproval?: boolean | ApprovalRule<Input>["requires"];
  /** For callers that schedule actions, like the concurrency policy. */
  readonly retryPolicy?: ActionRetryPolicy;
  /** Ends an execution that takes longer. Only a limit that the definition names itself does. */
  readonly timeoutMs?: number;
  readonly concurrencyPolicy?: ConcurrencyPolicy;
  /** Whether it changes or removes what somebody has written. The person who is asked then reads first what `goes`. */
  readonly replacesText?: boolean;
  /** The id of the action that undoes this one. */
  readonly compensation?: string | null;
  readonly compensationImplemented?: boolean;
  readonly estimatedCost?: ActionEstimatedCost;
  readonly isCompensation?: boolean;
  /** For all that reads a vault: what it may show its caller is told by `readingScopeOf`. */
  readonly dataScope?: ActionDataScopePolicy;
  readonly scopePolicy?: ActionScopePolicy;
  /** For actions whose name and description are written for models. */
  readonly forPeople?: WordsForPeople;
  /** Without it, models read all of an answer, with its texts escaped. */
  readonly forModels?: AnswerForModels;
}

// These are methods, so that one list can hold definitions of different inputs.
interface ActionHooks<Input, Output> {
  execute(input: Input, invocation: ActionInvocationContext): Promise<Output>;
  buildPreviewPayload?(input: Input, invocation: ActionInvocationContext): Promise<PlanPreview>;
  /**
   * What the person who is asked reads of this call. It throws an `ImpossibleCallError` where nobody has to be asked,
   * since what the input names isn't there, or is hidden from the caller.
   */
  buildApprovalPayload?(
    input: Input,
    invocation: ActionInvocationContext,
  ): ApprovalText | Promise<ApprovalText>;
  sanitizeInputForReceipt?(input: Input): unknown;
  sanitizeOutputForReceipt?(output: Output): unknown;
}

interface ApprovalRule<Input> {
  requires(input: Input): boolean;
}
