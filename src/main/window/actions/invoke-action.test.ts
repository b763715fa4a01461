/*
 * Sends requests through the whole path from the page's request to the answer, with a real
 * registry and actions made for the test. The cases follow the path: the choice of the vault, the
 * refusals at each check, cancelling, and failures of what the handler relies on. Most of them
 * share one set of parts, of which a test replaces only what it is about.
 */
import { expect, it } from "vitest";
import type { ActionAnswer } from "../../../../shared/actions/action-request.ts";
import { userContext } from "../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../../services/action-registry/action-registry.ts";
import { testAction } from "../../services/action-registry/testing/test-action.ts";
import { cancelRequest } from "./cancellable-requests.ts";
import { type ActionInvocationParts, handleActionRegistryInvoke } from "./handle-action-registry-invoke.ts";
import { invokeActionForWindow } from "./invoke-action-for-window.ts";

const ACTION = "navigation.blockDetails";

/**
 * Returns a function that sends one request. Parts given here replace the usual ones, a registry
 * included.
 */
function start(parts: Partial<ActionInvocationParts> = {}) {
  const actionRegistry = new ActionRegistry();
  // Returns what it sees of its context, so the answer shows which vault the context was narrowed
  // to.
  const execute = async (
    _: unknown,
    { ctx, surface }: { ctx: ReturnType<typeof userContext>; surface?: string },
  ) => {
    const { activeVaultId, workingDirectory } = ctx.environment;
    return { activeVaultId, workingDirectory, surface };
  };
  actionRegistry.register(testAction({ id: ACTION, vaultScoped: true, execute }));
  // Pages may name this action, but it is offered on another surface only, so the registry has to
  // refuse it.
  actionRegistry.register(testAction({ id: "navigation.blockHierarchy", surfaces: ["mcp"] }));
  // The reverse case: the registry has it, but the list for pages doesn't.
  actionRegistry.register(testAction({ id: "note.echo" }));
  const all: ActionInvocationParts = {
    actionRegistry,
    resolveActiveUserContext: async () => userContext("vault-1", "vault-2", "vault-3"),
    // Differs from the first vault of the user, so a result of "vault-2" can only come from here.
    resolveActiveVaultId: async () => "vault-2",
    ...parts,
  };
  return (request: unknown): Promise<ActionAnswer> => handleActionRegistryInvoke(all, request);
}

it("runs actions in the vault that is shown, or in the one that the page names", async () => {
  const invoke = start();
  const inVault = (id: string) => ({
    success: true,
    data: { activeVaultId: id, workingDirectory: `/vaults/${id}`, surface: "in-app" },
  });
  expect(await invoke({ actionId: ACTION, input: {} })).toEqual(inVault("vault-2"));
  // The short form "3" leads to the same vault as its full id "vault-3".
  expect(await invoke({ actionId: ACTION, input: { vaultId: "3" } })).toEqual(inVault("vault-3"));
  expect(await invoke({ actionId: ACTION, input: { activeVaultId: "vault-1" } })).toEqual(inVault("vault-1"));
});

it.each([
  [
    "a request without an action",
    { input: {} },
    { type: "input-validation", message: "Invalid invoke payload" },
  ],
  [
    "an action that pages may not run",
    { actionId: "note.echo" },
    { type: "renderer-allowlist-denied", message: "Action 'note.echo' is not invocable from the renderer" },
  ],
  ["an action that doesn't exist", { actionId: "agent.context.compact" }, { type: "not-found" }],
  [
    "an action that is not offered in the application",
    { actionId: "navigation.blockHierarchy", input: {} },
    { type: "permission-denied", gate: "surface" },
  ],
  [
    "a vault of somebody else",
    { actionId: ACTION, input: { vaultId: "vault-9" } },
    { type: "permission-denied", gate: "vault-scope" },
  ],
])("refuses %s", async (_, request, error) => {
  // Compares only the members that a case gives, so some can leave out the message and name just
  // the type or the gate.
  expect(await start()(request)).toMatchObject({ success: false, error });
});

it("ends an action that the page doesn't wait for any more", async () => {
  // Resolved once the action listens for the signal. Cancelling earlier would come before the
  // request is registered or before anyone hears it, and the answer would never arrive.
  const started = Promise.withResolvers<void>();
  const actionRegistry = new ActionRegistry();
  const execute = (_: unknown, { abortSignal }: { abortSignal?: AbortSignal }) =>
    new Promise((_, reject) => {
      // The action has to end itself: the signal only tells it to, and its reason carries the text
      // that the answer shows.
      abortSignal?.addEventListener("abort", () => reject(abortSignal.reason));
      started.resolve();
    });
  actionRegistry.register(testAction({ id: ACTION, execute }));
  const answer = start({ actionRegistry })({ actionId: ACTION, input: {}, requestId: "request-1" });
  await started.promise;
  // An id that is not running is ignored; only the next call ends the action.
  cancelRequest("request-2");
  cancelRequest("request-1");
  expect(await answer).toMatchObject({
    error: { message: expect.stringContaining("Cancelled by the user") },
  });
});

it("answers where there is no user, no registry or a registry that breaks", async () => {
  // The page sees the fixed message, not the "Nobody" of the error.
  const nobody = start({ resolveActiveUserContext: () => Promise.reject(new Error("Nobody")) });
  const request = { actionId: ACTION, input: {} };
  const failure = (message: string) => ({ success: false, error: { type: "execution", message } });
  expect(await nobody(request)).toEqual(failure("Active user context unavailable"));
  // Here the registry itself throws, and its message does reach the page.
  const broken = start({ actionRegistry: { invoke: () => Promise.reject(new Error("Broken")) } });
  expect(await broken(request)).toEqual(failure("Broken"));
  // Nothing is bound in the container in these tests, so the lookup of the services comes back
  // empty.
  expect(await invokeActionForWindow(request)).toEqual(
    failure("Required service not yet bound (boot race?)"),
  );
});
