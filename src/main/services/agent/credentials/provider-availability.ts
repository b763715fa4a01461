import type { ModelInfo, ProviderType } from "../../../../../shared/models/model-info.ts";
import { PROVIDER_CREDENTIALS } from "./provider-credentials.ts";

/** What the window learns of a provider without any key being read. */
export interface ProviderAvailability {
  readonly id: string;
  readonly type: ProviderType;
  readonly models: readonly ModelInfo[];
  /** "stored": there is a key that nobody has read yet. */
  readonly credentialState: "stored" | "runtime-ready" | "not-required";
  readonly runtimeState: "needs-secure-storage" | "ready";
  readonly requiresSecureStorageAccess: boolean;
}

export interface RegisteredProvider {
  readonly id: string;
  readonly type: ProviderType;
  readonly models?: readonly ModelInfo[] | undefined;
}

const CLOUD_PROVIDER_IDS: ReadonlySet<string> = new Set(
  PROVIDER_CREDENTIALS.map(({ providerId }) => providerId),
);

export function toRuntimeProviderAvailability({
  id,
  type,
  models = [],
}: RegisteredProvider): ProviderAvailability {
  return {
    id,
    type,
    models,
    credentialState: CLOUD_PROVIDER_IDS.has(id) ? "runtime-ready" : "not-required",
    runtimeState: "ready",
    requiresSecureStorageAccess: false,
  };
}
