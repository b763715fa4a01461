import type { CloudProviderType } from "../../agent/credentials/provider-credentials.ts";
import { CLOUD_MODEL_ENDPOINTS, type CloudModelEndpoint, isChatModelId } from "./cloud-model-endpoints.ts";

export interface ListedModel {
  readonly id: string;
  readonly displayName?: string | undefined;
}

export interface CloudListing {
  /** Accounts differ in what they are offered. */
  readonly apiKey: string;
  readonly at: number;
  readonly models: readonly ListedModel[];
}

export interface CloudModelListerOptions {
  readonly providerId: CloudProviderType;
  /** Asked at each listing, so that a new key counts at once. */
  readonly getApiKey: () => string | Promise<string>;
  readonly fetch?: typeof fetch;
  readonly timeoutMs?: number;
  readonly timeToLiveMs?: number;
  readonly clock?: () => number;
  readonly cache?: Map<string, CloudListing>;
}

/** The first list of models waits for it. */
const TIMEOUT_MS = 3000;
const TIME_TO_LIVE_MS = 10 * 60_000;

const sharedCache = new Map<string, CloudListing>();

export async function listCloudModels(
  providerId: string,
  apiKey: string,
  { fetch: send = fetch, timeoutMs = TIMEOUT_MS }: Pick<CloudModelListerOptions, "fetch" | "timeoutMs"> = {},
): Promise<ListedModel[]> {
  const endpoints: Readonly<Partial<Record<string, CloudModelEndpoint>>> = CLOUD_MODEL_ENDPOINTS;
  const endpoint = endpoints[providerId];
  if (!endpoint) throw new Error(`No cloud models endpoint for provider '${providerId}'`);
  const response = await send(endpoint.url, {
    headers: endpoint.headers(apiKey),
    signal: AbortSignal.timeout(timeoutMs),
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`Cloud models request for '${providerId}' failed with HTTP ${response.status}`);
  }
  const ids = endpoint.pickIds(await response.json());
  return ids.filter(isChatModelId).map((id) => ({ id }));
}

/** Asks the provider now and then, however often it is called, and whenever there is another key. */
export function createCachedCloudModelLister({
  providerId,
  getApiKey,
  timeToLiveMs = TIME_TO_LIVE_MS,
  clock = Date.now,
  cache = sharedCache,
  ...transport
}: CloudModelListerOptions): () => Promise<readonly ListedModel[]> {
  let underWay: { readonly apiKey: string; readonly models: Promise<readonly ListedModel[]> } | undefined;

  async function list(apiKey: string): Promise<readonly ListedModel[]> {
    const models = await listCloudModels(providerId, apiKey, transport);
    cache.set(providerId, { apiKey, at: clock(), models });
    return models;
  }

  return async () => {
    const apiKey = await getApiKey();
    const cached = cache.get(providerId);
    if (cached?.apiKey === apiKey && clock() - cached.at < timeToLiveMs) return cached.models;
    if (underWay?.apiKey !== apiKey) {
      const started = { apiKey, models: list(apiKey) };
      underWay = started;
      const forget = () => {
        if (underWay === started) underWay = undefined;
      };
      started.models.then(forget, forget);
    }
    return underWay.models;
  };
}
