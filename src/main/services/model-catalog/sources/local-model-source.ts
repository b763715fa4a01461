import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { wait } from "../../../libs/wait.ts";
import type { CatalogSource } from "../catalog-source.ts";
import { errorNameOf } from "../error-name-of.ts";
import {
  type CatalogProviderManager,
  type LocalCatalogSnapshot,
  readLocalCatalogSnapshot,
  resolveCatalogProviderManager,
  type ServiceContainer,
} from "./catalog-provider-manager.ts";
import { enumerateInternalLocalModels } from "./enumerate-internal-local-models.ts";

/** Whoever wants a list of models waits no longer for a server that is busy. */
const LONGEST_LOOK_MS = 1_000;

const logger = OTelLoggerFactory.getLogger("kestrune.services.model-catalog");

/** The models on the user's computer, and those that a server there passes on to Ollama's cloud. */
export class LocalModelSource implements CatalogSource {
  readonly label = "internal-local";
  readonly #container: ServiceContainer;
  /** What the server had when it was listed last. */
  #listed = "";
  #looking: Promise<void> | undefined;

  constructor(container: ServiceContainer) {
    this.#container = container;
  }

  async enumerate() {
    const providers = await resolveCatalogProviderManager(this.#container);
    const snapshot = readLocalCatalogSnapshot(providers);
    this.#listed = describeServer(snapshot);
    return enumerateInternalLocalModels({
      localGemma: {
        available: snapshot.localGemmaAvailable,
        listModels: () => providers?.getAllProviders().get("local-gemma")?.models ?? [],
      },
      localServer: {
        reachable: snapshot.localServerReachable,
        providerId: snapshot.localServerProviderId,
        modelIds: snapshot.localServerModelIds,
        cloudModelIds: snapshot.ollamaCloudModelIds,
      },
    });
  }

  /** Looks for the user's model server, which comes and goes without a word. Whether it has other models than before. */
  async hasChanged(): Promise<boolean> {
    const providers = await resolveCatalogProviderManager(this.#container);
    if (!providers) return false;
    this.#looking ??= this.#look(providers);
    await Promise.race([this.#looking, wait(LONGEST_LOOK_MS)]);
    return describeServer(readLocalCatalogSnapshot(providers)) !== this.#listed;
  }

  async #look(providers: CatalogProviderManager): Promise<void> {
    try {
      await providers.refreshLocalServerModels();
    } catch (error) {
      logger.warn("The model server could not be looked for", { errorName: errorNameOf(error) });
    } finally {
      this.#looking = undefined;
    }
  }
}

/** Some servers list their models in another order each time. */
const describeServer = ({ localServerModelIds, ollamaCloudModelIds }: LocalCatalogSnapshot): string =>
  JSON.stringify([localServerModelIds, ollamaCloudModelIds].map((ids) => [...ids].sort()));
