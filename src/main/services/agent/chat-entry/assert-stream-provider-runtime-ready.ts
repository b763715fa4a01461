import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ProviderAvailability } from "../credentials/provider-availability.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import type { Answerer } from "../runs/find-answerer.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/**
 * Fails for a message whose provider has a key that is still locked away. No key is read for it. Where any other
 * model may answer, the usual provider counts.
 */
export async function assertStreamProviderRuntimeReady(
  answerer: Answerer,
  providers: Pick<
    ProviderManager,
    "ensureProvidersInitialized" | "getProviderAvailability" | "getDefaultProviderForAvailability"
  >,
): Promise<void> {
  await providers.ensureProvidersInitialized();
  const availability = providers.getProviderAvailability();
  const usual =
    answerer.substitute === "any" ? providers.getDefaultProviderForAvailability(availability) : undefined;
  const provider =
    resolveStreamProviderAvailability(answerer, availability) ??
    (usual ? availability.get(usual) : undefined);
  if (provider?.requiresSecureStorageAccess && !isSecureStoragePreparedForProviderRefresh()) {
    throw new Error(`Provider ${provider.id} requires secure storage preparation before chat streaming`);
  }
}

function resolveStreamProviderAvailability(
  { providerId, modelId }: Answerer,
  availability: ReadonlyMap<string, ProviderAvailability>,
): ProviderAvailability | undefined {
  const entries = [...availability.values()];
  if (providerId) return availability.get(providerId) ?? entries.find(({ id }) => id === providerId);
  return entries.find(
    ({ id, models }) => modelId.startsWith(`${id}/`) || models.some((model) => model.id === modelId),
  );
}

function isSecureStoragePreparedForProviderRefresh(): boolean {
  try {
    return findService(ServiceTokens.EncryptionService)?.isEncryptionAvailable() ?? false;
  } catch (error) {
    logger.warn("Could not read secure-storage prepared state", { error: messageOf(error) });
    return false;
  }
}
