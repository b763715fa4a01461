/*
 * Takes a request from a page through a series of checks to the registry, and turns whatever comes
 * of it into an answer. The schema and the list of permitted actions come first, before any
 * service is asked. Then the active user is resolved, the vault is chosen and the user's context
 * is narrowed to it, and the traced call runs the action. Refusals and thrown errors take the same
 * form, with a type that tells the page where it ended.
 */
import { type ActionAnswer, ActionRequestSchema } from "../../../../shared/actions/action-request.ts";
import { isRecord } from "../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionResult } from "../../services/action-registry/action-result.ts";
import { whileCancellable } from "./cancellable-requests.ts";
import { invokeTracedRendererAction, type TraceServices } from "./invoke-traced-renderer-action.ts";
import { narrowContextToVault } from "./narrow-context-to-vault.ts";
import { rendererInvocableActionIds } from "./renderer-invocable-action-ids.ts";

export interface ActionInvocationParts extends TraceServices {
  readonly resolveActiveUserContext: () => Promise<ExecutionContext>;
  /** The vault that the window shows. */
  readonly resolveActiveVaultId: () => Promise<string | null | undefined>;
}

interface AdmittedRequest {
  readonly actionId: string;
  readonly input: unknown;
  readonly abortSignal: AbortSignal | undefined;
}

const CHANNEL = "action:registry:invoke";
const logger = OTelLoggerFactory.getLogger("kestrune.window.actions");

/** Runs an action for a page, in the active user's name and through all gates of the registry. Never fails. */
export async function handleActionRegistryInvoke(
  parts: ActionInvocationParts,
  request: unknown,
): Promise<ActionAnswer> {
  const { data, error } = ActionRequestSchema.safeParse(request);
  if (!data) {
    logger.warn(`${CHANNEL} — schema validation failed`, { issues: error.issues });
    return refuse("input-validation", "Invalid invoke payload");
  }
  const { actionId, input, requestId } = data;
  // Checked before the user is resolved, so an action that is not listed never reaches the
  // registry.
  if (!rendererInvocableActionIds.has(actionId)) {
    logger.warn(`${CHANNEL} — actionId not on renderer allowlist`, { actionId });
    return refuse("renderer-allowlist-denied", `Action '${actionId}' is not invocable from the renderer`);
  }
  // Without a request id there is no signal, and the action can't be cancelled.
  return whileCancellable(requestId, (abortSignal) => invoke(parts, { actionId, input, abortSignal }));
}

async function invoke(
  { resolveActiveUserContext, resolveActiveVaultId, ...services }: ActionInvocationParts,
  { actionId, input, abortSignal }: AdmittedRequest,
): Promise<ActionAnswer> {
  // Has a try of its own because the page gets a fixed message here; the cause goes to the log
  // alone.
  let user: ExecutionContext;
  try {
    user = await resolveActiveUserContext();
  } catch (failure) {
    const message = messageOf(failure);
    logger.error(`${CHANNEL} — failed to resolve active user context`, { actionId, error: message });
    return refuse("execution", "Active user context unavailable");
  }
  try {
    // A vault named in the input spares the question for the one shown. If neither is there, null
    // becomes undefined.
    const vaultId = findNamedVault(input) ?? (await resolveActiveVaultId()) ?? undefined;
    const ctx = narrowContextToVault(user, vaultId);
    const invocation = { actionId, payload: input, ctx, surface: "in-app", abortSignal } as const;
    // An action that is refused or fails in the ordinary way comes back as a result, not as an
    // exception, so it is logged below with `success: false`.
    const { result, trace } = await invokeTracedRendererAction(services, invocation);
    logger.info(CHANNEL, { actionId, success: result.success, traceRunId: trace?.runId });
    return { ...toAnswer(result), ...(trace && { trace }) };
  } catch (failure) {
    const message = messageOf(failure);
    logger.error(`${CHANNEL} — registry threw an unexpected error`, { actionId, error: message });
    return refuse("execution", message);
  }
}

/** The actions have two names for it. */
function findNamedVault(input: unknown): string | undefined {
  const { activeVaultId, vaultId } = isRecord(input) ? input : {};
  // activeVaultId wins if both are usable. Empty strings and other types are passed over: {
  // activeVaultId: "", vaultId: "3" } gives "3".
  return [activeVaultId, vaultId].find((id): id is string => typeof id === "string" && id !== "");
}

function toAnswer(result: ActionResult): ActionAnswer {
  if (result.success) return { success: true, data: result.data };
  const { error, gate } = result;
  // The gate tells which check of the registry refused.
  return refuse(error.type, error.message, gate);
}

function refuse(type: string, message: string, gate?: string): ActionAnswer {
  // Without a gate the member is absent, not undefined.
  return { success: false, error: { type, message, ...(gate && { gate }) } };
}
