/*
 * Describes as plain data how one action invocation ended. An `ActionResult` splits on `success`:
 * the good half carries the data, the other an `ActionError` and, where one refused, the gate.
 * Both halves hold the same execution details and may hold a `PolicyTrace`, which records how a
 * question of approval was settled. The list of gates is the one runtime value here; the types are
 * erased on compilation.
 */
import type { PlanPreviewPayload } from "../../../../shared/actions/plan-preview.ts";
import type { ActorType } from "../../database/context/execution-context-state.ts";

/** The steps at which an invocation can end before its time. */
export const POLICY_GATES = [
  "surface",
  "tier",
  "cost-preview",
  "plan-preview",
  "hitl",
  "vault-scope",
  "depth",
  "validation",
  "output-validation",
  "execution",
] as const;

/**
 * Derived from the list above, so a gate added there becomes a legal value here without a second
 * edit.
 */
export type PolicyGate = (typeof POLICY_GATES)[number];

/**
 * `path` leads from the root of the input to the offending field: `["scope", "datastoreIds"]`
 * points at `input.scope.datastoreIds`.
 */
export interface ActionIssue {
  readonly message: string;
  readonly path: readonly PropertyKey[];
}

/**
 * The intersection spreads over the union: every error has a `message`, and a check of `type`
 * opens the fields that belong to that one kind.
 */
export type ActionError = { readonly message: string } & (
  | { readonly type: "not-found" }
  | { readonly type: "validation" | "output-validation"; readonly issues: readonly ActionIssue[] }
  | { readonly type: "permission-denied"; readonly actor: string; readonly action: string }
  | { readonly type: "hitl-rejected"; readonly reason?: string }
  | { readonly type: "hitl-timeout"; readonly timeoutMs: number }
  | { readonly type: "too-many-questions" }
  | { readonly type: "vault-required"; readonly actionId: string }
  | { readonly type: "max-depth-exceeded"; readonly depth: number }
  | { readonly type: "execution"; readonly cause: Error }
);

export interface ActionExecutionMeta {
  readonly executionId: string;
  readonly actionId: string;
  readonly actorId: string;
  readonly actorType: ActorType;
  /** Waiting for a person included. */
  readonly durationMs: number;
  /** When the invocation ended, in epoch milliseconds. */
  readonly timestamp: number;
}

/** Also of an action that tells by its answer that it has done nothing. */
export type ActionOutcome = "succeeded" | "cancelled" | "failed";

/**
 * The approval process copies the status of a person's answer straight into this type, so the
 * spellings on both sides have to stay the same.
 */
export type ApprovalResolution = "approved" | "rejected" | "timed-out";

/** What became of the question that an invocation put to a person. */
export type PolicyTrace =
  | {
      readonly gate: "cost-preview";
      readonly resolution: {
        readonly resolvedAs: ApprovalResolution;
        readonly estimatedUsd: number;
        readonly thresholdUsd: number;
        readonly userReasoning?: string;
        readonly elapsedMs: number;
      };
    }
  | {
      readonly gate: "plan-preview";
      readonly resolution: {
        readonly resolvedAs: ApprovalResolution;
        readonly plan: {
          readonly actionId: string;
          readonly resolvedBlockCount: number;
          /**
           * Looked up from the payload type, so the trace follows if that field ever changes its
           * type.
           */
          readonly hasCompensation: PlanPreviewPayload["hasCompensation"];
        };
        readonly elapsedMs: number;
      };
    }
  | {
      readonly gate: "hitl";
      readonly resolution: {
        readonly resolvedAs: ApprovalResolution;
        readonly userReasoning?: string;
        readonly elapsedMs: number;
      };
    };

export interface ActionSuccessResult {
  readonly success: true;
  readonly data: unknown;
  readonly execution: ActionExecutionMeta;
  readonly policyTrace?: PolicyTrace;
}

export interface ActionFailureResult {
  readonly success: false;
  readonly error: ActionError;
  readonly execution: ActionExecutionMeta;
  /** The gate that refused. An unknown action meets none. */
  readonly gate?: PolicyGate;
  readonly policyTrace?: PolicyTrace;
}

export type ActionResult = ActionSuccessResult | ActionFailureResult;
