import { expect, it, vi } from "vitest";
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import { buildRuntimeFailurePayload } from "./build-runtime-failure-payload.ts";
import { buildRuntimeStatus } from "./build-runtime-status.ts";
import type { ExternalRuntimeAdapter } from "./external-runtime-adapter.ts";
import { ExternalRuntimeAdapterRegistry } from "./external-runtime-adapter-registry.ts";
import { buildRuntimeEvent } from "./external-runtime-event.ts";
import { ExternalRuntimeSessionStore } from "./external-runtime-session-store.ts";
import { type BillingInput, resolveBillingSource } from "./resolve-billing-source.ts";

/**
 * Holds what a session and an event's refs have in common. Each test adds the provider under the
 * name its type uses, providerKind or externalRuntimeProvider.
 */
const RUN = {
  runId: "run",
  executionId: "execution",
  threadId: "thread",
  vaultId: "vault",
  externalRuntimeInstanceId: "default-codex",
};

it("ends a run once", () => {
  const sessions = new ExternalRuntimeSessionStore();
  sessions.create({ ...RUN, providerKind: "codex", startedAt: 1 });
  expect(sessions.markTerminal("run", "cancelled", "cancelled")).toBe(true);
  // The second ending is refused and changes nothing, which the status read below confirms. An
  // unknown run gives the same false.
  expect(sessions.markTerminal("run", "failed", "runtime_error")).toBe(false);
  expect(sessions.markTerminal("other", "failed", "runtime_error")).toBe(false);
  expect(sessions.get("run")).toMatchObject({ terminalStatus: "cancelled", terminalReason: "cancelled" });
  expect(sessions.active()).toEqual([]);
});

it("lets no program speak for another run", () => {
  const refs = { ...RUN, externalRuntimeProvider: "codex" } as const;
  const fields = { runId: "another", delta: "Hello" };
  // The fields claim the run "another", but the refs are spread after them, so "run" wins while
  // delta passes through.
  const { payload } = buildRuntimeEvent(ExternalAgentEventType.CONTENT_DELTA, refs, fields);
  expect(payload).toEqual({ ...refs, refs, delta: "Hello" });
});

it("knows one adapter for each maker, and stops all of them", async () => {
  const registry = new ExternalRuntimeAdapterRegistry();
  const adapter = (providerKind: "codex" | "claude", shutdown: () => Promise<void>) =>
    ({ providerKind, shutdown }) as ExternalRuntimeAdapter;
  const stopClaude = vi.fn(async () => {});
  // This shutdown rejects on purpose. The later expectation then shows that one failing adapter
  // neither keeps the next from being stopped nor makes the registry's own shutdown fail.
  registry.register(adapter("codex", () => Promise.reject(new Error("gone"))));
  // The refused adapter carries stopClaude too. Had it replaced the first one, that function would
  // run twice and the count of one at the end would fail.
  expect(() => registry.register(adapter("codex", stopClaude))).toThrow(
    "External runtime adapter already registered: codex",
  );
  // Has to come before the claude adapter is registered, or there would be nothing to refuse.
  expect(() => registry.get("claude")).toThrow("Unknown external runtime provider: claude");
  registry.register(adapter("claude", stopClaude));
  await registry.shutdown();
  expect(stopClaude).toHaveBeenCalledOnce();
});

it.each<[string, string, Partial<BillingInput>]>([
  ["subscription_local_auth", "a sign-in", { hasLocalAuth: true }],
  ["billing_conflict", "a sign-in and a key", { hasLocalAuth: true, inheritedEnv: { OPENAI_API_KEY: "k" } }],
  ["api_key_env", "a key of the instance", { overlayEnv: { OPENAI_API_KEY: "k" } }],
  ["unknown", "the key of another maker", { inheritedEnv: { ANTHROPIC_API_KEY: "k" } }],
  [
    "api_key_secret_ref",
    "a stored key",
    { billingPreference: "api_billed", secretRefs: ["my-openai_api_key"] },
  ],
  ["api_key_billed", "a sign-in that isn't wanted", { billingPreference: "api_billed", hasLocalAuth: true }],
])("%s pays with %s", (source, _, input) => {
  // The row is spread last, so it overrides these defaults. The row with only ANTHROPIC_API_KEY
  // ends in "unknown" because the provider stays codex, whose variable is OPENAI_API_KEY.
  const nothing = { billingPreference: "subscription", secretRefs: [], hasLocalAuth: false } as const;
  expect(resolveBillingSource({ providerKind: "codex", inheritedEnv: {}, ...nothing, ...input })).toBe(
    source,
  );
});

it("says what is wrong with a program, and what helps", () => {
  const state = { runtimeState: "failed", billingSource: "unknown", fingerprintMaterial: { a: 1 } } as const;
  expect(buildRuntimeStatus(state)).not.toHaveProperty("diagnostic");
  // Even a code like "odd" yields a diagnostic with a next action, and a capability that isn't
  // given is reported as false.
  const status = buildRuntimeStatus({ ...state, diagnosticCode: "odd", capabilities: { supportsMcp: true } });
  expect(status).toMatchObject({
    diagnostic: { diagnosticCode: "odd", recoverable: true, nextAction: "refresh_status" },
    capabilities: { supportsMcp: true, supportsCancellation: false },
  });
});

// The last row guards against loose matching in classifyRuntimeError: "author" isn't taken for
// "auth", and "log in" inside "blog index" fails because the word goes on after "in".
it.each([
  ["External runtime is not ready: codex_needs_login", "auth_required", "external_auth_required"],
  ["Invalid API key", "auth_required", "external_auth_required"],
  ["401 Unauthorized", "auth_required", "external_auth_required"],
  ["Not logged in", "auth_required", "external_auth_required"],
  ["External runtime readiness probe timed out after 5ms", "timed_out", "codex_start_failed"],
  [
    "External runtime is not ready: claude_subscription_policy_disabled",
    "policy_blocked",
    "codex_start_failed",
  ],
  ["No author in the blog index", "runtime_error", "codex_start_failed"],
])("%s: %s", (message, terminalReason, diagnosticCode) => {
  const payload = buildRuntimeFailurePayload(new Error(message), "codex_start_failed", "codex");
  expect(payload).toMatchObject({ terminalReason, diagnosticCode, recoverable: true, detail: message });
  // Only a failure of authentication offers the login as a next step. The code passed in is
  // likewise kept for every row except those.
  expect(payload.nextAction).toBe(terminalReason === "auth_required" ? "run_codex_login" : undefined);
});

it("doesn't repeat the key that was refused", () => {
  const error = new Error("Incorrect API key provided: sk-proj-7f3a9c51d2e8b604");
  // Only the key is masked; the words around it stay readable for the user.
  expect(buildRuntimeFailurePayload(error, "codex_start_failed", "codex").detail).toBe(
    "Incorrect API key provided: [secret]",
  );
});
