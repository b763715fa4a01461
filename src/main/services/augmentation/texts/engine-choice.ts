/*
 * Decides whether an action's text is handled on this computer or by a cloud provider. The stored
 * preference is validated first, and anything unusable becomes local. The decision then goes
 * through the action, the provider and the credential in that order, and the first that fails
 * settles on local. Provider lookup and credential check are passed in, so the decision itself
 * does no I/O.
 */
import { z } from "zod";
import { ENGINE_PREFERENCE_KEY } from "../../../../../shared/augmentation/entry-texts.ts";
import { OLLAMA_CLOUD, type ProviderType } from "../../../../../shared/models/model-info.ts";
import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { PROVIDER_CREDENTIALS } from "../../agent/credentials/provider-credentials.ts";
import { findAugmentationDescriptor } from "./augment-actions.ts";

/**
 * The id is trimmed before its length is checked, so " gpt-5.4 " is kept as "gpt-5.4" and a blank
 * one is refused.
 */
const EnginePreferenceSchema = z.discriminatedUnion("mode", [
  z.object({ mode: z.literal("local") }),
  z.object({ mode: z.literal("remote"), modelId: z.string().trim().min(1) }),
]);
export type EnginePreference = z.infer<typeof EnginePreferenceSchema>;

/** Whose models are on the internet. */
export type ServiceType = Exclude<ProviderType, "local-server" | "local-gemma">;

export interface RemoteEngine {
  readonly kind: "remote";
  /**
   * As the user chose it, with the provider's prefix if it had one; withoutProvider takes that
   * off.
   */
  readonly providerModelId: string;
  readonly providerKind: ServiceType;
  readonly entityVariant: string;
}

export type EngineDecision =
  { readonly kind: "local"; readonly fellBackToLocal?: true; readonly reason?: string } | RemoteEngine;

const LOCAL = { mode: "local" } as const;

/** This computer, unless the user has clearly chosen a service. */
export async function readEnginePreference(
  getSettingsStorage: () => Pick<SettingsStorage, "getUserSettings"> | undefined,
  userId: string,
): Promise<EnginePreference> {
  try {
    const settings = await getSettingsStorage()?.getUserSettings(userId);
    // safeParse doesn't throw, so a malformed choice simply has no data. The catch is for a
    // storage that fails.
    return EnginePreferenceSchema.safeParse(settings?.preferences[ENGINE_PREFERENCE_KEY]).data ?? LOCAL;
  } catch {
    return LOCAL;
  }
}

export function decideAugmentationEngine(
  actionId: string,
  preference: EnginePreference,
  findProviderKind: (modelId: string) => ServiceType | undefined,
  hasCredential: (modelId: string) => boolean,
): EngineDecision {
  // An action without a text task stays local whatever the user prefers. That is no fallback, so
  // no reason is given.
  if (!findAugmentationDescriptor(actionId)?.task || preference.mode === "local") return { kind: "local" };
  const { modelId } = preference;
  const providerKind = findProviderKind(modelId);
  if (!providerKind) return fallBack(`Unknown provider for model "${modelId}"`);
  if (!hasCredential(modelId)) return fallBack(`No valid ${providerKind} credential found`);
  return {
    kind: "remote",
    providerModelId: modelId,
    providerKind,
    entityVariant: `remote-${providerKind}-v1`,
  };
}

function fallBack(cause: string): EngineDecision {
  return { kind: "local", fellBackToLocal: true, reason: `${cause}; fell back to local.` };
}

/** A model's id may begin with its provider's, as in "openai:gpt-5.5". */
export function findCloudProvider(modelId: string): ServiceType | undefined {
  // A prefix wins over the model table: "ollama-cloud:glm:cloud" gives "ollama-cloud", while
  // "gpt-5.4" has no colon and is looked up.
  const named = modelId.includes(":") ? modelId.split(":", 1)[0] : getStaticModelInfo(modelId)?.provider;
  if (named === OLLAMA_CLOUD) return named;
  return PROVIDER_CREDENTIALS.find(({ providerId }) => providerId === named)?.providerId;
}

/**
 * Cuts at the first colon only, so "ollama-cloud:glm:cloud" becomes "glm:cloud". Without a colon
 * indexOf gives -1, and slice(0) returns the whole id.
 */
export const withoutProvider = (modelId: string): string => modelId.slice(modelId.indexOf(":") + 1);
