import type { CloudProviderType } from "./provider-credentials.ts";

/** Where the providers answer, version included. A setting of the environment can name another address, such as a proxy. */
export const PROVIDER_BASE_URLS: Readonly<Record<CloudProviderType, string>> = {
  openai: fromEnvironment("KESTRUNE_OPENAI_BASE_URL") ?? "https://api.openai.com/v1",
  google: fromEnvironment("KESTRUNE_GOOGLE_BASE_URL") ?? "https://generativelanguage.googleapis.com/v1beta",
  anthropic: fromEnvironment("KESTRUNE_ANTHROPIC_BASE_URL") ?? "https://api.anthropic.com/v1",
  xai: fromEnvironment("KESTRUNE_XAI_BASE_URL") ?? "https://api.x.ai/v1",
};

function fromEnvironment(name: string): string | undefined {
  return process.env[name]?.trim().replace(/\/+$/, "") || undefined;
}
