/*
 * Tests the steps before a program starts: whether it may be launched, and which environment it
 * gets. The launch cases vary a default instance and a production setting one property at a time
 * and use the real preflight with made-up checks. The environment case follows keys from several
 * sources through `addStoredKey` and `sanitizeRuntimeEnvironment`, in that order.
 */
import { expect, it } from "vitest";
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { createDefaultInstances } from "../instances/default-provider-instances.ts";
import { addStoredKey } from "./add-stored-key.ts";
import { assessLaunchEligibility } from "./assess-launch-eligibility.ts";
import { decideExternalLaunch } from "./decide-external-launch.ts";
import { runManagedRuntimePreflight } from "./managed-runtime-preflight.ts";
import { sanitizeRuntimeEnvironment } from "./sanitize-runtime-environment.ts";

/**
 * Experimental and paid by subscription, which is what the trusted path asks for.
 */
const [CODEX] = createDefaultInstances() as [ProviderInstance];
/**
 * The strictest setting. A row in the table loosens it by replacing one of these values.
 */
const IN_PRODUCTION = {
  production: true,
  platformConfinementReady: false,
  vaultOrAppPrivatePathReachable: true,
};
const PAID_BY_KEY = { billingPreference: "api_billed" } as const;

// The columns are the state, the diagnostic, changes to the isolation, changes to the instance,
// and whether the controls pass. The first two rows are launchable with failing controls, since
// the decision is made before they count. The next two stay blocked with passing ones, as neither
// controls nor consent can help there.
it.each<[string, string | undefined, object, Partial<ProviderInstance>, boolean]>([
  ["launchable", undefined, { production: false }, PAID_BY_KEY, false],
  ["launchable", undefined, { vaultOrAppPrivatePathReachable: false }, {}, false],
  ["blocked", "external_runtime_process_confinement_required", {}, PAID_BY_KEY, true],
  ["blocked", "external_runtime_process_confinement_required", {}, { experimental: false }, true],
  ["requires_first_run_consent", "external_runtime_local_trust_required", {}, {}, true],
  ["blocked", "external_runtime_managed_preflight_failed", {}, {}, false],
])("%s (%s)", (state, diagnosticCode, isolation, changes, areControlsReady) => {
  const instance = { ...CODEX, ...changes };
  const eligibility = assessLaunchEligibility(
    { runtimeState: "ready" },
    {
      instance,
      isolation: { ...IN_PRODUCTION, ...isolation },
      // Two checks for Codex, of which one fails on demand, so exactly that one must be named as
      // failed.
      runPreflight: () =>
        runManagedRuntimePreflight(instance, {
          codex: () => ({ "codex.disabled.apps": true, "codex.config.sandbox_read_only": areControlsReady }),
          claude: () => ({}),
        }),
    },
  );
  expect([eligibility.state, eligibility.diagnostic?.diagnosticCode]).toEqual([state, diagnosticCode]);
  // The result of the preflight is reported in every row, also where it had no influence on the
  // state.
  expect(eligibility.managedRuntimePreflight?.failedControls).toEqual(
    areControlsReady ? [] : ["codex.config.sandbox_read_only"],
  );
});

it("starts a program that the user trusts, and none that isn't ready", () => {
  const question = { instance: CODEX, isolation: IN_PRODUCTION, managedRuntimeControlsReady: true };
  expect(decideExternalLaunch({ ...question, localRuntimeTrustGranted: false })).toMatchObject({
    allowed: false,
  });
  expect(decideExternalLaunch({ ...question, localRuntimeTrustGranted: true })).toEqual({
    allowed: true,
    reason: "trusted_managed_runtime",
  });
  const diagnostic = { diagnosticCode: "codex_needs_login", recoverable: true };
  // Fails the test if it is called: a program that needs a login must be turned away before the
  // preflight.
  const runPreflight = () => expect.fail("There is nothing to check");
  const setting = { instance: CODEX, isolation: IN_PRODUCTION, runPreflight };
  expect(assessLaunchEligibility({ runtimeState: "needs_auth", diagnostic }, setting)).toEqual({
    state: "blocked",
    diagnostic,
  });
});

it("gives a program neither our secrets nor a key that it isn't to use", async () => {
  // The password belongs to no program, and the home and the keys are ones that this instance
  // isn't to take over from us.
  const inheritedEnv = {
    PATH: "/bin",
    HOME: "/home/ada",
    DATABASE_PASSWORD: "secret",
    CODEX_HOME: "/elsewhere",
    OPENAI_API_KEY: "inherited",
    ANTHROPIC_API_KEY: "inherited",
  };
  // The overlay may set a language but can't bring in a key while the program is paid by
  // subscription. The managed home replaces the inherited one.
  const instance = {
    ...CODEX,
    runtimeHomePath: "/managed",
    environmentOverlay: { OPENAI_API_KEY: "overlay", LANG: "de", EMPTY: "" },
  };
  const common = { PATH: "/bin", HOME: "/home/ada", LANG: "de", CODEX_HOME: "/managed", RUN: "1" };
  const environment = { inheritedEnv, scopedMcpEnv: { RUN: "1" } };
  const { env, strippedKeys, fingerprintMaterial } = sanitizeRuntimeEnvironment(instance, environment);
  expect(env).toEqual(common);
  // The password is missing from `env` as well but isn't listed here.
  expect(strippedKeys).toEqual(["CODEX_HOME", "OPENAI_API_KEY", "ANTHROPIC_API_KEY"]);
  expect(fingerprintMaterial).toMatchObject({ envKeys: "CODEX_HOME,HOME,LANG,PATH,RUN" });

  // The reference is in lower case and has a prefix. It is still found, because it is compared in
  // upper case and need only contain the name of the variable.
  const paid = { ...instance, ...PAID_BY_KEY, secretRefs: ["api-token:openai_api_key"] };
  const secrets = { fetchSecret: async () => '{"apiKey":"stored"}' };
  // The stored key replaces "inherited" before the environment is sanitized. The result must be
  // "stored", so the overlay's key doesn't win either, and the key for the other program is still
  // removed.
  const withKey = { ...environment, inheritedEnv: await addStoredKey(paid, inheritedEnv, secrets) };
  expect(sanitizeRuntimeEnvironment(paid, withKey).env).toEqual({ ...common, OPENAI_API_KEY: "stored" });
});
