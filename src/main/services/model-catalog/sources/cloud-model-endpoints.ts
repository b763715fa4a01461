import { z } from "zod";
import { PROVIDER_BASE_URLS } from "../../agent/credentials/provider-base-urls.ts";
import type { CloudProviderType } from "../../agent/credentials/provider-credentials.ts";

export interface CloudModelEndpoint {
  readonly url: string;
  /** The key travels in a header: addresses end up in logs. */
  readonly headers: (apiKey: string) => Readonly<Record<string, string>>;
  readonly pickIds: (answer: unknown) => string[];
}

const ListedById = z.object({ data: z.array(z.object({ id: z.string() })) });
const ListedByName = z.object({ models: z.array(z.object({ name: z.string() })) });

const pickListedIds = (answer: unknown) => ListedById.parse(answer).data.map(({ id }) => id);
const bearer = (apiKey: string) => ({ Authorization: `Bearer ${apiKey}` });

/** Where each provider lists its models. One page holds them all. */
export const CLOUD_MODEL_ENDPOINTS: Readonly<Record<CloudProviderType, CloudModelEndpoint>> = {
  openai: { url: `${PROVIDER_BASE_URLS.openai}/models`, headers: bearer, pickIds: pickListedIds },
  google: {
    url: `${PROVIDER_BASE_URLS.google}/models?pageSize=1000`,
    headers: (apiKey) => ({ "x-goog-api-key": apiKey }),
    pickIds: (answer) => ListedByName.parse(answer).models.map(({ name }) => name),
  },
  anthropic: {
    url: `${PROVIDER_BASE_URLS.anthropic}/models?limit=1000`,
    headers: (apiKey) => ({ "x-api-key": apiKey, "anthropic-version": "2023-06-01" }),
    pickIds: pickListedIds,
  },
  xai: { url: `${PROVIDER_BASE_URLS.xai}/models`, headers: bearer, pickIds: pickListedIds },
};

const NO_CHAT =
  /embed|whisper|tts|audio|speech|realtime|transcri|image|imagen|dall-e|video|veo|sora|moderation|lyria|aqa|robotics|computer-use|-live|instruct|davinci|babbage|similarity/i;

/** Providers list what draws, speaks and measures together with what talks. */
export function isChatModelId(id: string): boolean {
  return id !== "" && !NO_CHAT.test(id);
}

/** The name without the folder that Google puts before it, and without the date of a snapshot. */
export function normalizeLiveModelId(id: string): string {
  return id.replace(/^models\//, "").replace(/-\d{4}-\d{2}-\d{2}$/, "");
}
