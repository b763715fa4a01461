import type {
  ProviderInstance,
  ProviderKind,
} from "../../../../../shared/external-agent/provider-instance.ts";
import type { ModelFileCapabilities } from "../../../../../shared/models/model-info.ts";
import { WITH_PICTURES } from "../../../../../shared/models/model-table.ts";

/** The same for every program: files are copied to where it can read them. */
export function defaultFileCapabilities(): ModelFileCapabilities {
  return {
    ...structuredClone(WITH_PICTURES),
    delivery: "workspace-materialized",
    requiresEgressConsent: true,
  };
}

/** What is there before the user has set up anything. */
export function createDefaultInstances(now = Date.now()): ProviderInstance[] {
  return [
    createDefaultInstance("codex", "Codex", true, now),
    createDefaultInstance("claude", "Claude", false, now),
  ];
}

function createDefaultInstance(
  providerKind: ProviderKind,
  displayName: string,
  enabled: boolean,
  now: number,
): ProviderInstance {
  return {
    id: `default-${providerKind}`,
    providerKind,
    displayName,
    enabled,
    executablePath: providerKind,
    billingPreference: "subscription",
    environmentOverlay: {},
    secretRefs: [],
    fileCapabilities: defaultFileCapabilities(),
    experimental: true,
    createdAt: now,
    updatedAt: now,
  };
}
