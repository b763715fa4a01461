import type { OpenAIProvider } from "@ai-sdk/openai";
import type { ModelFactory } from "../../local-models/language-model.ts";
import type { CloudProviderType } from "../credentials/provider-credentials.ts";

/** A provider's client. Only OpenAI's has the further forms. */
export type ProviderInstance = ModelFactory &
  Partial<Pick<OpenAIProvider, "responses" | "chat" | "embeddingModel">>;

export interface CloudAccess {
  readonly apiKey: string;
  readonly baseURL: string;
}

/** Each library is loaded with the first key for it. */
export async function connectToCloudProvider(
  type: CloudProviderType,
  access: CloudAccess,
): Promise<ProviderInstance> {
  switch (type) {
    case "openai":
      return (await import("@ai-sdk/openai")).createOpenAI(access);
    case "google":
      return (await import("@ai-sdk/google")).createGoogle(access);
    case "anthropic":
      return (await import("@ai-sdk/anthropic")).createAnthropic(access);
    case "xai":
      return (await import("@ai-sdk/xai")).createXai(access);
  }
}
