import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { devNull } from "node:os";
import { join } from "node:path";
import { BUILTIN_TOOL_NAMES } from "@anthropic-ai/claude-agent-sdk";
import { expect, it, vi } from "vitest";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createDefaultInstances } from "../../instances/default-provider-instances.ts";
import { reportControls } from "../../launch/managed-runtime-preflight.ts";
import { checkClaudeManagedControls } from "./check-claude-managed-controls.ts";
import { CLAUDE_DENIED_TOOLS } from "./claude-managed-query.ts";
import {
  ClaudeSubscriptionPolicyGate,
  type ClaudeSubscriptionPolicySource,
} from "./claude-subscription-policy-gate.ts";
import { detectClaudeLocalAuth } from "./detect-claude-local-auth.ts";
import { listClaudeModels } from "./list-claude-models.ts";
import { prepareClaudeLaunch } from "./prepare-claude-launch.ts";
import { probeClaudeRuntime } from "./probe-claude-runtime.ts";

/**
 * The second default instance, whose id is "default-claude", as its workspace folder shows further
 * down.
 */
const CLAUDE = createDefaultInstances()[1]!;
const REVIEWED_AT = 1000;

/**
 * The policy goes stale 50 ms after its review, and the clock stands still at the given time.
 * Without one the policy is brand new.
 */
function openGate(status: ClaudeSubscriptionPolicySource["status"], now = REVIEWED_AT) {
  const policySource = { status, reviewedAt: REVIEWED_AT, staleAfterMs: 50, notes: "kept" };
  return new ClaudeSubscriptionPolicyGate({ policySource, now: () => now });
}

/** A person's home with a sign-in to Claude, and a place for the homes that we make. */
function openHome() {
  const folder = tempFolder();
  mkdirSync(join(folder, ".claude"));
  const login = join(folder, ".claude/.credentials.json");
  writeFileSync(login, "{}");
  // The key stands for one exported in the user's shell. It must not reach a subscription launch,
  // and it makes the probe report a conflict.
  const inheritedEnv = { HOME: folder, ANTHROPIC_API_KEY: "of the shell" };
  return { folder, login, inheritedEnv, embeddedRuntimeRootPath: join(folder, "managed") };
}

// The first two rows sit on either side of the limit: an age of 50 ms isn't greater than 50 and
// still counts, while 51 turns "permitted" into "unknown_needs_refresh". The other rows are fresh,
// so their own status decides.
it.each([
  ["permitted", 50, { status: "permitted", recoverable: true }, undefined],
  [
    "permitted",
    51,
    { status: "unknown_needs_refresh", recoverable: true },
    "claude_subscription_policy_source_stale",
  ],
  [
    "disabled_by_policy",
    0,
    { status: "disabled_by_policy", recoverable: false },
    "claude_subscription_policy_disabled",
  ],
  [
    "unknown_needs_refresh",
    0,
    { status: "unknown_needs_refresh", recoverable: true },
    "claude_subscription_policy_needs_refresh",
  ],
] as const)("takes a policy that was %s %i ms ago as %j", async (status, age, policy, diagnosticCode) => {
  const gate = openGate(status, REVIEWED_AT + age);
  expect(gate.resolve()).toMatchObject({ ...policy, notes: "kept" });
  expect(gate.resolve().diagnosticCode).toBe(diagnosticCode);
  // The promise is made before its outcome is known to be good or bad, and both branches below
  // await it, so no rejection goes unhandled.
  const start = gate.assertCanStartSubscriptionRun();
  if (policy.status === "permitted") await start;
  else
    await expect(start).rejects.toThrow(policy.status === "disabled_by_policy" ? "policy disabled" : "stale");
});

it("gives each instance a home and a workspace of its own, and the person's sign-in where that pays", async () => {
  const { folder, login, ...options } = openHome();
  // An id that would climb out of the folder if it were used as a path. The patterns below expect
  // a hexadecimal name in its place. The overlay's variable is in lower case to show that
  // stripping ignores case.
  const instance: ProviderInstance = {
    ...CLAUDE,
    id: "../up",
    environmentOverlay: { anthropic_auth_token: "x" },
  };
  const launch = await prepareClaudeLaunch(instance, { ...options, platform: "linux" });
  const { runtimeHomePath, workingDirectory } = launch.instance;
  expect(runtimeHomePath).toMatch(new RegExp(`^${folder}/managed/claude/[0-9a-f]+$`));
  expect(workingDirectory).toMatch(new RegExp(`^${folder}/managed/workspaces/claude/[0-9a-f]+$`));
  expect(statSync(runtimeHomePath!).mode & 0o777).toBe(0o700);
  // Compares the whole environment, so a leftover key from the shell or the overlay would fail
  // here just as a missing setting would.
  expect(launch.env).toEqual({
    HOME: folder,
    CLAUDE_CONFIG_DIR: runtimeHomePath,
    XDG_CACHE_HOME: devNull,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    ENABLE_MCP_LARGE_OUTPUT_FILES: "0",
    // Where a renewed sign-in is written.
    CLAUDE_SECURESTORAGE_CONFIG_DIR: join(folder, ".claude"),
  });
  // Writing to the person's file must show in the managed home, which a one-time copy would not
  // do.
  writeFileSync(login, "renewed");
  expect(readFileSync(join(runtimeHomePath!, ".credentials.json"), "utf8")).toBe("renewed");

  // The same instance, now paid by key: the sign-in that the first launch put into its home has to
  // be gone again.
  const paidByKey = await prepareClaudeLaunch({ ...instance, billingPreference: "api_billed" }, options);
  expect(paidByKey.env).not.toHaveProperty("CLAUDE_SECURESTORAGE_CONFIG_DIR");
  expect(existsSync(join(runtimeHomePath!, ".credentials.json"))).toBe(false);
});

it("leaves the program in the person's own home where the keychain has the sign-in", async () => {
  const { folder, login, ...options } = openHome();
  // On macOS only the workspace is made. The person's own configuration folder stays in use, so it
  // is expected among the folders that no turn may work in.
  const launch = await prepareClaudeLaunch(CLAUDE, { ...options, platform: "darwin" });
  expect(launch.instance.runtimeHomePath).toBeUndefined();
  expect(launch.instance.workingDirectory).toBe(join(folder, "managed/workspaces/claude/default-claude"));
  expect(launch.configDeniedRoots).toEqual([join(folder, ".claude")]);
  expect(existsSync(join(folder, "managed/claude"))).toBe(false);
});

// The home has no credentials file and the keychain always says yes. The second row is therefore
// signed out for two reasons: an empty token doesn't count, and the keychain is asked on macOS
// alone.
it.each([
  [{ CLAUDE_CODE_OAUTH_TOKEN: "token" }, "linux", true],
  [{ CLAUDE_CODE_OAUTH_TOKEN: "" }, "linux", false],
  [{}, "darwin", true],
] as const)("with %j on %s, somebody is signed in: %s", async (env, platform, isSignedIn) => {
  const found = await detectClaudeLocalAuth({ HOME: "/none", ...env }, platform, async () => true);
  expect(found).toEqual({
    hasLocalSubscriptionAuth: isSignedIn,
    ...(isSignedIn && { accountLabel: "claude subscription" }),
  });
});

it("reports who is signed in, and what keeps the program from answering", async () => {
  const { folder, login, ...options } = openHome();
  // The later spread wins, so a test can replace the gate or the environment for one call.
  const probe = (instance: Partial<ProviderInstance>, change: object = {}) =>
    probeClaudeRuntime(
      { ...CLAUDE, ...instance },
      { ...options, policyGate: openGate("permitted"), ...change },
    );
  // Both a sign-in and a key are found, hence the conflict. It is a warning only, and the runtime
  // is still ready.
  expect(await probe({})).toMatchObject({
    runtimeState: "ready",
    billingSource: "billing_conflict",
    accountLabel: "claude subscription",
    capabilities: { supportsAppServer: false, supportsMcp: true, supportsCancellation: true },
    warnings: [{ diagnosticCode: "claude_api_key_ignored_for_subscription_runtime" }],
    policySource: { status: "permitted", notes: "kept" },
  });
  expect(await probe({}, { inheritedEnv: { HOME: "/none" } })).toMatchObject({
    runtimeState: "needs_auth",
    billingSource: "unknown",
    diagnostic: { diagnosticCode: "claude_needs_local_auth", nextAction: "run_claude_login" },
  });
  const disabled = { policyGate: openGate("disabled_by_policy") };
  expect(await probe({}, disabled)).toMatchObject({
    runtimeState: "policy_disabled",
    capabilities: { supportsMcp: false },
    diagnostic: { recoverable: false, nextAction: "wait_for_policy_approval" },
  });
  // The policy bears on the subscription alone, so an instance paid by key stays ready under the
  // same gate.
  expect(await probe({ billingPreference: "api_billed" }, disabled)).toMatchObject({ runtimeState: "ready" });
});

it("lists each model once, and none where the subscription may not be used", async () => {
  const { folder, login, ...options } = openHome();
  // Covers trimming, a duplicate after trimming, an empty id and a blank label. The first "opus"
  // wins and keeps its label, and "haiku" comes out without one.
  const listSupportedModels = vi.fn(async () => [
    { value: " opus ", displayName: " Opus " },
    { value: "opus" },
    { value: "" },
    { value: "haiku", displayName: " " },
  ]);
  const sdkClient = { query: vi.fn(), listSupportedModels };
  const list = (status: ClaudeSubscriptionPolicySource["status"]) =>
    listClaudeModels(CLAUDE, { ...options, sdkClient, policyGate: openGate(status) });
  expect(await list("permitted")).toEqual([{ id: "opus", displayName: "Opus" }, { id: "haiku" }]);
  expect(await list("disabled_by_policy")).toEqual([]);
  // Two lists but one call: the disabled policy returned before the program was asked.
  expect(listSupportedModels).toHaveBeenCalledOnce();
});

it("holds the program to the vault's tools, whichever the maker's library knows", () => {
  const { ready, controls } = reportControls(checkClaudeManagedControls());
  expect([ready, controls.length]).toEqual([true, 10]);
  // When the library brings a new built-in tool, this fails until the tool is added to the denied
  // ones.
  expect(CLAUDE_DENIED_TOOLS).toEqual(expect.arrayContaining([...BUILTIN_TOOL_NAMES]));
});
