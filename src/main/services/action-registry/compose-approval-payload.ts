import type { SideEffectClass } from "../../../../shared/actions/action-capabilities.ts";
import type { ApprovalPayload, ApprovalText } from "../../../../shared/actions/approval-payload.ts";
import { isRecord } from "../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isDevelopmentMode } from "../../core/platform/is-development-mode.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionDefinition, ActionInvocationContext } from "./action-definition.ts";
import { fitCard, fitGoingText } from "./fit-card.ts";
import { ImpossibleCallError } from "./impossible-call-error.ts";
import { findNamesIn, type NameFinder, nameIds } from "./name-ids.ts";
import type { PreparedActionDefinition } from "./prepare-action-definition.ts";
import { quietly } from "./quietly.ts";
import { recordApprovalPayloadCallbackError } from "./record-approval-payload-callback-error.ts";
import { summarizeInput } from "./summarize-input.ts";

interface ApprovalQuestion {
  readonly action: PreparedActionDefinition;
  readonly input: unknown;
  readonly ctx: ActionInvocationContext;
}

const RISK_LEVELS = { read: "low", write: "medium", destructive: "high" } as const;

const logger = OTelLoggerFactory.getLogger("kestrune.services.action-registry");

/** The card that a person sees. The action words it; who asks and what is at stake is stamped on it here. */
export async function composeApprovalPayload(
  question: ApprovalQuestion,
  findName: NameFinder = findNamesIn(question.ctx.ctx.environment.activeVaultId),
): Promise<ApprovalPayload> {
  const { domain, sideEffectClass, compensation, compensationImplemented } = question.action;
  const { actorId, type } = question.ctx.ctx;
  const text = fitCard(await nameIds(await composeText(question), findName));
  const hasCompensation = Boolean(compensation) && compensationImplemented !== false;
  return {
    action: text.action,
    ...(text.goes && { goes: fitGoingText(text.goes) }),
    summary: text.summary,
    description: text.description,
    affects: text.affects,
    impact: text.impact,
    inputSummary: text.inputSummary,
    actor: { id: actorId, type },
    actionDomain: domain,
    hasCompensation,
    sideEffectClass,
    ...(hasCompensation && compensation && { compensationActionId: compensation }),
    riskLevel: RISK_LEVELS[sideEffectClass],
    reversibility: text.reversibility ?? reversibilityOf(sideEffectClass, hasCompensation),
  };
}

async function composeText(question: ApprovalQuestion): Promise<ApprovalText> {
  const { action, input, ctx } = question;
  const { id: actionId } = action;
  if (!action.buildApprovalPayload) return describeCall(action, input);

  const fallBack = (reason: "thrown" | "invalid_schema", message: string, attributes: object) => {
    quietly(() => {
      logger.warn(`${message} — falling back to default composer`, { actionId, ...attributes });
      recordApprovalPayloadCallbackError({ actionId, reason, source: "callback" });
    });
    return describeCall(action, input);
  };
  let text: unknown;
  try {
    text = await action.buildApprovalPayload(input, ctx);
  } catch (error) {
    // Nobody can allow that a text goes which the plain card doesn't tell.
    if (error instanceof ImpossibleCallError || action.replacesText || isDevelopmentMode()) throw error;
    return fallBack("thrown", "buildApprovalPayload threw", { error: messageOf(error) });
  }
  if (isRecord(text)) return text as unknown as ApprovalText;
  const kind = text === null ? "null" : typeof text;
  const message = `buildApprovalPayload returned a non-object value (${kind}) for action ${actionId}`;
  if (isDevelopmentMode()) throw new Error(message);
  return fallBack("invalid_schema", message, {});
}

/** For actions that don't word their card: nobody can allow what they are not told. */
export function describeCall(
  action: Pick<ActionDefinition, "name" | "description" | "sanitizeInputForReceipt">,
  input: unknown,
): ApprovalText {
  const text = { action: action.name, description: action.description };
  try {
    // Cards are stored, as receipts are.
    const stored = action.sanitizeInputForReceipt ? action.sanitizeInputForReceipt(input) : input;
    const inputSummary = summarizeInput(stored);
    return inputSummary.length > 0 ? { ...text, inputSummary } : text;
  } catch {
    return text;
  }
}

function reversibilityOf(
  sideEffectClass: SideEffectClass,
  hasCompensation: boolean,
): ApprovalPayload["reversibility"] {
  if (sideEffectClass === "read") return "reversible";
  return hasCompensation ? "auto-revert-attempt" : "irreversible";
}
