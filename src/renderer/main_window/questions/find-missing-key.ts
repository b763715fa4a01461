import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";

interface MissingKey {
  readonly requiresConfigChange?: boolean;
  readonly technicalDetails?: { readonly metadata?: { readonly providerType?: string } };
}

/** For whose key somebody asks, as the settings name the service; "any" where every model would do. */
export function findMissingKey({ metadata }: HITLRequest): string | undefined {
  const failure = metadata?.errorNotification as MissingKey | undefined;
  if (failure?.requiresConfigChange !== true) return undefined;
  const provider = failure.technicalDetails?.metadata?.providerType ?? "any";
  return provider === "google" ? "gemini" : provider;
}
