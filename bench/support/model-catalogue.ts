/*
 * Times ModelCatalogService.getAvailable over four provider sources and prints the figures.
 * createService builds the service on lists held in memory, so no network enters the times. The
 * first call is timed alone; the same service then answers twenty more, each paired with a JSON
 * round trip of the same models. The ratio of the two medians relates the later answers to that
 * bare copy.
 */
import { supposeModelInfo } from "../../shared/models/model-table.ts";
import { ModelCatalogService } from "../../src/main/services/model-catalog/curation/model-catalog-service.ts";
import { RawModelCatalogService } from "../../src/main/services/model-catalog/raw-model-catalog-service.ts";
import { enumerateInternalCloudModels } from "../../src/main/services/model-catalog/sources/enumerate-internal-cloud-models.ts";

const MODELS = 300;
const PROVIDERS = ["openai", "google", "anthropic", "xai"] as const;
const ROUNDS = 20;
const LIMIT_MS = 100;

/**
 * The first list of 300 models, from providers that answer at once, and every later one, against copying as many
 * entries once, which any answer to the window has to do.
 */
export async function measureModelCatalogue(): Promise<void> {
  const first = createService();
  const firstMs = await time(() => first.getAvailable("ada"));
  const { models } = await first.getAvailable("ada");
  // A catalogue with missing or doubled models would make the times incomparable, so the run stops
  // here.
  if (models.length !== MODELS) throw new Error(`The catalogue holds ${models.length} models`);

  const laterMs: number[] = [];
  const bareMs: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    laterMs.push(await time(() => first.getAvailable("ada")));
    bareMs.push(await time(async () => JSON.parse(JSON.stringify(models))));
  }
  const ratio = median(laterMs) / median(bareMs);
  console.log(
    `${MODELS} models: first ${firstMs.toFixed(1)} ms (at most ${LIMIT_MS}), later ${format(laterMs)}`,
  );
  console.log(`copying them ${format(bareMs)}, ratio ${ratio.toFixed(2)}`);
}

function createService(): ModelCatalogService {
  const sources = PROVIDERS.map((providerId) => {
    // 300 models over 4 providers give 75 ids each. The division has to come out even: 302 would
    // give 75.5, cut to 75, and the check of the total would throw.
    const ids = Array.from({ length: MODELS / PROVIDERS.length }, (_, index) => `${providerId}-${index}`);
    // Half of 75 is 37.5, which slice cuts to 37. The other 38 ids of a provider come from the
    // live list alone.
    const known = ids.slice(0, ids.length / 2).map((id) => supposeModelInfo(providerId, id));
    return {
      label: providerId,
      enumerate: () =>
        enumerateInternalCloudModels({
          providerId,
          hasCredential: () => true,
          listModels: () => known,
          listLive: async () => ids.map((id) => ({ id })),
        }),
    };
  });
  return new ModelCatalogService({
    catalogService: new RawModelCatalogService(() => sources),
    preferenceGatewayFactory: () => ({ read: async () => undefined, write: async () => {} }),
  });
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

function median(values: readonly number[]): number {
  // For twenty values this takes index 10, the upper of the two in the middle.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

function format(values: readonly number[]): string {
  return `${median(values).toFixed(2)} ms`;
}
