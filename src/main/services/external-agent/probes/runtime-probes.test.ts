/*
 * Runs RuntimeProbes against a real ProviderInstanceStore and a scripted adapter, so no actual
 * program is started. Every test opens its own set of parts, changes the one instance it works
 * with through the store, and reads the outcome from the returned status or from the list of
 * published probes. The cases cover launch consent, reuse and renewal of a kept status, the hint
 * about changed models, and the launch policy.
 */
import { expect, it, vi } from "vitest";
import type {
  ExternalRuntimeProbe,
  ExternalRuntimeStatus,
} from "../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderInstanceInput } from "../../../../../shared/external-agent/provider-instance.ts";
import { ProviderInstanceStore } from "../instances/provider-instance-store.ts";
import type { ProcessIsolation } from "../launch/decide-external-launch.ts";
import { openScriptedPrograms, ScriptedAdapter } from "../testing/scripted-adapter.ts";
import { RuntimeProbes } from "./runtime-probes.ts";

const CONFINED_BY_NOTHING = {
  production: true,
  platformConfinementReady: false,
  vaultOrAppPrivatePathReachable: true,
};

function open(processIsolation: ProcessIsolation = CONFINED_BY_NOTHING) {
  const instances = new ProviderInstanceStore();
  const adapter = new ScriptedAdapter();
  const told: ExternalRuntimeProbe[] = [];
  const probes = new RuntimeProbes({
    instances,
    processIsolation,
    publish: (probe) => told.push(probe),
    openPrograms: () => openScriptedPrograms(adapter),
  });
  // Spreads the present instance under the new details and stores the result, so a test names just
  // what differs. The return value is the stored instance.
  const change = (details: Partial<ProviderInstanceInput>) =>
    instances.upsert({ ...instances.require("default-codex"), ...details });
  return { adapter, change, instances, probes, told };
}

it("says which programs the user has to trust first, and tells no secret", async () => {
  const { change, probes, told } = open();
  change({ environmentOverlay: { TOKEN: "hidden" } });
  expect(await probes.probeInstance("default-codex")).toMatchObject({
    runtimeState: "ready",
    launchEligibility: {
      state: "requires_first_run_consent",
      diagnostic: { diagnosticCode: "external_runtime_local_trust_required" },
    },
  });
  expect(told).toMatchObject([{ instance: { id: "default-codex" }, status: { runtimeState: "ready" } }]);
  // Searches the whole published text, so the overlay's value may not turn up under another field
  // either.
  expect(JSON.stringify(told)).not.toContain("hidden");
});

it("looks at a program again once it is set up anew, also while it is looked at", async () => {
  const { adapter, change, probes, told } = open();
  const probe = vi.spyOn(adapter, "probe");
  await probes.getStatus("default-codex");
  await probes.getStatus("default-codex");
  // The second call was answered from the status kept by the first.
  expect(probe).toHaveBeenCalledOnce();

  change({ displayName: "Second" });
  expect(probes.listKnown()[0]).toMatchObject({ instance: { displayName: "Second" }, status: undefined });
  // Not awaited on purpose: the probe of "Second" is still under way when the next line replaces
  // the instance.
  const status = probes.getStatus("default-codex");
  change({ displayName: "Third", enabled: false });
  const diagnostic = { diagnosticCode: "external_runtime_disabled", nextAction: "enable_runtime_instance" };
  expect(await status).toMatchObject({
    runtimeState: "stopped",
    diagnostic,
    launchEligibility: { state: "blocked", diagnostic },
  });
  // "Second" is missing because its finding was thrown away: the probe saw another instance in the
  // store and started over with "Third".
  expect(told.map(({ instance }) => instance.displayName)).toEqual(["Codex", "Third"]);
});

it("says when a program may have other models than before", async () => {
  const { adapter, probes, told } = open();
  adapter.models = [{ id: "gpt-a" }];
  const find = async (found: Partial<ExternalRuntimeStatus>) => {
    // The probe time differs with each call, since every probe adds one entry to the list. This
    // shows that a new time alone doesn't count as a change.
    adapter.probe = async () => ({ ...adapter.ready, lastProbedAt: told.length, ...found });
    const { runtimeState } = await probes.probeInstance("default-codex");
    if (runtimeState === "ready") await probes.listModels("default-codex");
    return told.at(-1)?.modelsMayHaveChanged;
  };
  // Nobody has listed models yet, so there is no offer to withdraw. The next call is ready with no
  // list kept, which gives true; the one after finds that list still valid, which gives false.
  expect(await find({ runtimeState: "needs_auth" })).toBe(false);
  expect(await find({})).toBe(true);
  expect(await find({})).toBe(false);
  expect(await find({ accountLabel: "other" })).toBe(true);
  // The instance offered models until now, so losing its login is news once; the same finding
  // again is not.
  expect(await find({ runtimeState: "needs_auth" })).toBe(true);
  expect(await find({ runtimeState: "needs_auth" })).toBe(false);
});

it("starts no program that nothing keeps from the rest of the computer", async () => {
  const { change, probes } = open();
  const paidByKey = change({ billingPreference: "api_billed" });
  // Granted trust doesn't help here: with billing by key the isolation policy still blocks the
  // launch.
  await expect(probes.assertLaunchPolicyAllowed(paidByKey, true)).rejects.toThrow(
    "External runtime process isolation policy blocked codex: process_confinement_required",
  );
  const ofSubscription = change({ billingPreference: "subscription" });
  await expect(probes.assertLaunchPolicyAllowed(ofSubscription, false)).rejects.toThrow(
    "local_runtime_trust_required",
  );
  // Passes by not rejecting: the same instance was refused one step earlier without trust.
  await probes.assertLaunchPolicyAllowed(ofSubscription, true);
});
