import type { CloudProviderType } from "../../agent/credentials/provider-credentials.ts";
import { CLOUD_MODEL_ENDPOINTS, type CloudModelEndpoint, isChatModelId } from "./cloud-model-endpoints.ts";

export interface ListedModel {
  readonly id: string;
  readonly displayName?: string | undefined;
}

export interface CloudListing {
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

/** Asks the provider now and then, however often it is called. */
export function createCachedCloudModelLister({
  providerId,
  getApiKey,
  timeToLiveMs = TIME_TO_LIVE_MS,
  clock = Date.now,
  cache = sharedCache,
  ...transport
}: CloudModelListerOptions): () => Promise<readonly ListedModel[]> {
  let underWay: Promise<readonly ListedModel[]> | undefined;

  async function list(): Promise<readonly ListedModel[]> {
    const models = await listCloudModels(providerId, await getApiKey(), transport);
    cache.set(providerId, { at: clock(), models });
    return models;
  }

  return async () => {
    const cached = cache.get(providerId);
    if (cached && clock() - cached.at < timeToLiveMs) return cached.models;
    underWay ??= list().finally(() => {
      underWay = undefined;
    });
    return underWay;
  };
}
