/*
 * Works out whether the controls for one instance hold, and names those that don't. The checks for
 * the instance's kind of provider come from the caller, while those on the environment are made
 * here by running the real sanitizer over a made-up environment. Both go into one record, and a
 * single failed control makes the result not ready.
 */
import type { ManagedRuntimePreflight } from "../../../../../shared/external-agent/external-runtime-status.ts";
import type {
  ProviderInstance,
  ProviderKind,
} from "../../../../../shared/external-agent/provider-instance.ts";
import { PROVIDER_KEY_VARIABLES } from "../runtime/resolve-billing-source.ts";
import { launchBlockDiagnostic } from "./decide-external-launch.ts";
import { RUNTIME_HOME_VARIABLES, sanitizeRuntimeEnvironment } from "./sanitize-runtime-environment.ts";

/** Whether each control holds, by its name. */
export type ControlChecks = Readonly<Record<string, boolean>>;

/** What each maker's program is told not to do, checked where that is written. */
export type ProviderControls = Readonly<Record<ProviderKind, () => ControlChecks>>;

/**
 * An empty record counts as ready, since nothing in it failed. The diagnostic is in the result
 * only if a control did fail.
 */
export function reportControls(checks: ControlChecks): ManagedRuntimePreflight {
  const controls = Object.keys(checks);
  const failedControls = controls.filter((control) => !checks[control]);
  const ready = failedControls.length === 0;
  const diagnostic = launchBlockDiagnostic("managed_runtime_preflight_failed", failedControls);
  return { ready, controls, failedControls, ...(!ready && { diagnostic }) };
}

export function runManagedRuntimePreflight(
  instance: ProviderInstance,
  providerControls: ProviderControls,
): ManagedRuntimePreflight {
  return reportControls({
    ...providerControls[instance.providerKind](),
    ...checkEnvironmentControls(instance),
  });
}

function checkEnvironmentControls(instance: ProviderInstance): ControlChecks {
  const { providerKind, billingPreference } = instance;
  // Every variable under test gets a filler value, because the sanitizer lists a name as stripped
  // only if it was there to begin with.
  const { env, strippedKeys } = sanitizeRuntimeEnvironment(instance, {
    inheritedEnv: Object.fromEntries(
      ["PATH", "HOME", "USER", ...Object.values(PROVIDER_KEY_VARIABLES), ...RUNTIME_HOME_VARIABLES].map(
        (name) => [name, "inherited"],
      ),
    ),
  });
  const isStripped = (name: string) => !(name in env) && strippedKeys.includes(name);
  const otherKind = providerKind === "codex" ? "claude" : "codex";
  // Under api_billed the provider's own key may stay, so that control holds without a look. The
  // home variables are looked up in strippedKeys alone, as the sanitizer can set one again from
  // runtimeHomePath.
  return {
    "runtime-env.provider_api_key_stripped":
      billingPreference === "api_billed" || isStripped(PROVIDER_KEY_VARIABLES[providerKind]),
    "runtime-env.other_provider_api_key_stripped": isStripped(PROVIDER_KEY_VARIABLES[otherKind]),
    "runtime-env.provider_config_homes_stripped": RUNTIME_HOME_VARIABLES.every((name) =>
      strippedKeys.includes(name),
    ),
  };
}
