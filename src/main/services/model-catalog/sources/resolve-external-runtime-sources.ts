/*
 * Turns the enabled instances of the external agent runtime subsystem into catalogue sources, one
 * for each instance. The subsystem may be absent and so may either of its methods; without a
 * binding or without instances the result is an empty list. A source asks its own instance for a
 * live list when it is enumerated, under a time limit, and leaves it to the enumerate functions
 * what to offer when no list comes.
 */
import type { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { TimeLimit } from "../../action-registry/time-limit.ts";
import type { CatalogSource } from "../catalog-source.ts";
import { errorNameOf } from "../error-name-of.ts";
import type { ListedModel } from "./cloud-model-lister.ts";
import { enumerateClaudeModels, enumerateCodexModels } from "./enumerate-external-models.ts";

interface CatalogInstance {
  readonly instance: {
    readonly id: string;
    readonly providerKind: "codex" | "claude";
    readonly enabled: boolean;
  };
  readonly status?: { readonly runtimeState: string } | null | undefined;
}

/** What the catalogue needs of the subsystem that runs the agent programs of others. */
export interface ExternalRuntimeCatalog {
  listInstancesForCatalog?(): readonly CatalogInstance[] | Promise<readonly CatalogInstance[]>;
  listLiveModelsForInstance?(instanceId: string): Promise<readonly ListedModel[]>;
}

/** A program that hangs must not keep the other models from the user. */
const LISTING_LIMIT_MS = 10_000;

const logger = OTelLoggerFactory.getLogger("kestrune.services.model-catalog");

export async function resolveExternalRuntimeSources(
  container: Pick<DIContainer, "hasBinding" | "resolve">,
): Promise<CatalogSource[]> {
  try {
    if (!container.hasBinding(ServiceTokens.ExternalAgentRuntimeSubsystem)) return [];
    const runtimes = container.resolve(ServiceTokens.ExternalAgentRuntimeSubsystem) as ExternalRuntimeCatalog;
    // A subsystem without this method yields undefined, which counts as no instances. The await
    // takes a plain array as well as a promise.
    const instances = (await runtimes.listInstancesForCatalog?.()) ?? [];
    return instances
      .filter(({ instance }) => instance.enabled)
      .map((instance) => createSource(instance, runtimes));
  } catch (error) {
    logger.debug("ExternalAgentRuntimeSubsystem unavailable for model-catalog", {
      errorName: errorNameOf(error),
    });
    // The caller spreads this into a longer list, so a rejection here would cost it the cloud and
    // local sources too.
    return [];
  }
}

function createSource(
  { instance, status }: CatalogInstance,
  runtimes: ExternalRuntimeCatalog,
): CatalogSource {
  const { id: instanceId, providerKind } = instance;
  // Reads the status that came with the instance and does not ask the subsystem again. A missing
  // or null status counts as not ready.
  const isReady = () => status?.runtimeState === "ready";
  const list = runtimes.listLiveModelsForInstance
    ? () => withinLimit(runtimes.listLiveModelsForInstance!(instanceId))
    : undefined;
  if (providerKind === "codex") {
    return {
      label: `external-codex:${instanceId}`,
      enumerate: () => enumerateCodexModels({ instanceId, isReady, listLive: list }),
    };
  }
  // The Claude enumerator wants the id under the name value. Without a lister this stays
  // undefined, as it does for Codex.
  const listLive =
    list && (async () => (await list()).map(({ id, displayName }) => ({ value: id, displayName })));
  return {
    label: `external-claude:${instanceId}`,
    enumerate: () => enumerateClaudeModels({ instanceId, isReady, listLive }),
  };
}

async function withinLimit<Result>(work: Promise<Result>): Promise<Result> {
  const limit = new TimeLimit(LISTING_LIMIT_MS);
  try {
    return await limit.bound(work);
  } finally {
    // In finally, so that the limit is stopped whether the work succeeds, fails or takes too long.
    limit.stop();
  }
}
