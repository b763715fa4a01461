/*
 * Gathers the services for an action from the container and passes the request on. They are looked
 * up anew at each call, so one that is bound later is found by the next request. The registry and
 * the contexts are required; without them the page gets an error as its answer.
 */
import type { ActionAnswer } from "../../../../shared/actions/action-request.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { handleActionRegistryInvoke } from "./handle-action-registry-invoke.ts";

/** The services may come later than the channel. */
export async function invokeActionForWindow(request: unknown): Promise<ActionAnswer> {
  const actionRegistry = findService(ServiceTokens.ActionRegistry);
  const contexts = findService(ServiceTokens.ContextInfra);
  if (!actionRegistry || !contexts) {
    const message = "Required service not yet bound (boot race?)";
    return { success: false, error: { type: "execution", message } };
  }
  return handleActionRegistryInvoke(
    {
      actionRegistry,
      receiptStore: findService(ServiceTokens.ReceiptStore),
      eventBus: findService(ServiceTokens.CentralEventBus),
      resolveActiveUserContext: () => contexts.contextService.getActiveUserContext(),
      // Without a vault subsystem this gives undefined, which counts as no vault shown.
      resolveActiveVaultId: async () => findService(ServiceTokens.VaultSubsystem)?.resolveActiveVaultId(),
    },
    request,
  );
}
