/*
 * Decides without waiting for anybody whether an invocation may go on. The gates run one after
 * another, from the actor's type and the connection's setting through surface, tier and scope to
 * the data itself, and the first that objects ends the walk with a `Refusal`. A call that passes
 * them all yields an `Admission`: the input to use from then on, the requested datastores, and how
 * strongly a person's approval is called for. Nothing is stored between calls.
 */
import type { ActionInvocationContext } from "./action-definition.ts";
import type { ActionError } from "./action-result.ts";
import { type DataScopeVerdict, enforceActionDataScope } from "./gates/enforce-action-data-scope.ts";
import { evaluateActorTypeGate } from "./gates/evaluate-actor-type-gate.ts";
import type { ConnectionActionPolicy } from "./gates/evaluate-connection-policy-gate.ts";
import { evaluateScopePolicyGate } from "./gates/evaluate-scope-policy-gate.ts";
import {
  evaluateSurfaceGate,
  type SurfaceSnapshot,
  toSurfaceDecisionReason,
} from "./gates/evaluate-surface-gate.ts";
import { evaluateTierGate } from "./gates/evaluate-tier-gate.ts";
import type { PreparedActionDefinition } from "./prepare-action-definition.ts";
import type { Refusal } from "./refusal.ts";
import { thereIsNoDatastore } from "./there-is-no.ts";

interface Candidate {
  readonly action: PreparedActionDefinition;
  readonly input: unknown;
  readonly invocation: ActionInvocationContext;
  readonly snapshot?: SurfaceSnapshot;
  /** What the user has set for an agent that is reached from outside. */
  readonly connectionPolicy?: ConnectionActionPolicy;
}

/** Why a person has to be asked: "always" leaves no room for earlier grants. */
export type ApprovalNeed = "none" | "unless-granted" | "always";

/**
 * Stands for the candidate from here on: whoever runs the action has to take `input` from it,
 * since the candidate still holds the input as it was before narrowing.
 */
export interface Admission extends Pick<ActionInvocationContext, "requestedDatastoreIds"> {
  /** Narrowed to what the caller may read. */
  readonly input: unknown;
  readonly approval: ApprovalNeed;
}

/** Passes a call through the gates that need nobody's answer, in their fixed order. */
export function admitInvocation(candidate: Candidate): Admission | Refusal {
  const { action, input, invocation, snapshot, connectionPolicy } = candidate;
  const { ctx, surface } = invocation;

  // This verdict is used twice: a denial ends the call here, while "hitl-required" is kept and
  // only turned into an approval need at the very end.
  const actorType = evaluateActorTypeGate(action, ctx, surface);
  if (actorType.action === "deny") {
    const reason = { kind: "unknown-actor-type", details: { actorType: ctx.type } } as const;
    return { error: deny(candidate, actorType.reason), gate: "hitl", reason };
  }
  // "block" refuses outright, so no approval can lift it. The milder "confirm" passes here and
  // takes effect in the last lines.
  if (connectionPolicy === "block") {
    const error = deny(candidate, `Action '${action.id}' is blocked for this connection`);
    return { error, gate: "hitl", reason: { kind: "blocked-for-connection" } };
  }

  const surfaceVerdict = evaluateSurfaceGate({ action, surface, snapshot });
  if (surfaceVerdict.action === "deny") {
    // Needed only to explain the refusal. The snapshot's entry for this action goes before the
    // surfaces the action declares, and `??` keeps an entry that is present but empty.
    const effectiveSurfaces = snapshot?.get(action.id) ?? action.surfaces;
    const where = surface ? `on surface '${surface}'` : "without a surface";
    return {
      error: deny(candidate, `Action '${action.id}' is not available ${where}`),
      gate: "surface",
      reason: toSurfaceDecisionReason(surfaceVerdict.reason, surface, effectiveSurfaces),
    };
  }

  // Anything other than "allow" refuses. A plain "deny" brings its own reason, while the remaining
  // verdict names the tier that would be required, which is passed on in the details.
  const tier = evaluateTierGate({ action, actor: ctx });
  if (tier.action !== "allow") {
    return {
      error: deny(candidate, `Action '${action.id}' is not available on the tier of actor '${ctx.actorId}'`),
      gate: "tier",
      reason:
        tier.action === "deny"
          ? { kind: tier.reason }
          : { kind: tier.action, details: { requiredTier: tier.requiredTier } },
    };
  }

  const { scopePolicy } = action;
  const scope = evaluateScopePolicyGate({ scopePolicy, surface, contextType: ctx.type, input });
  if (scope.action === "scope-required") {
    // The caller can mend this one, so it is told how.
    const message = `Action '${action.id}' needs a scope that names the datastores to search`;
    // Reported as a validation error with a path, not as "permission-denied", because the same
    // caller can succeed by filling in that field.
    return {
      error: { type: "validation", message, issues: [{ path: ["scope", "datastoreIds"], message }] },
      gate: "validation",
      reason: { kind: scope.action, details: { reason: scope.reason } },
    };
  }

  // Comes last because it does more than judge: on success it hands back the input to go on with,
  // and the admission below must use `data.input` instead of `input`.
  const data = enforceActionDataScope(action, input, ctx);
  if (!data.allowed) {
    const message = explainDataDenial(candidate, data);
    return {
      error: deny(candidate, message),
      gate: "vault-scope",
      reason: { kind: "data-scope-denied", details: { reason: data.reason } },
    };
  }
  const mustAsk = actorType.action === "hitl-required";
  // The connection's "confirm" outranks the actor's verdict. With "confirm" and "hitl-required"
  // together the need is "always", so an earlier grant doesn't help; with "hitl-required" alone it
  // is "unless-granted"; with neither it is "none".
  const approval = connectionPolicy === "confirm" ? "always" : mustAsk ? "unless-granted" : "none";
  return { input: data.input, approval, requestedDatastoreIds: data.requestedDatastoreIds };
}

function explainDataDenial(
  { action, invocation }: Candidate,
  { reason, requestedDatastoreIds = [] }: Extract<DataScopeVerdict, { allowed: false }>,
): string {
  // Named datastores take precedence over the reason: as soon as the verdict lists one, the
  // message speaks of those. The default of an empty list covers verdicts that name none.
  if (requestedDatastoreIds.length > 0) return thereIsNoDatastore(requestedDatastoreIds).message;
  return reason === "missing-data-scope-policy"
    ? `Action '${action.id}' can't be used in a conversation that is limited to chosen sources.`
    : `Action '${action.id}' reaches beyond the datastores of actor '${invocation.ctx.actorId}'`;
}

function deny({ action, invocation }: Candidate, message: string): ActionError {
  return { type: "permission-denied", message, actor: invocation.ctx.actorId, action: action.id };
}
