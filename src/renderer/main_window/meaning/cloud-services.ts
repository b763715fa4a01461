/** A service on the internet that can read texts for the search by meaning. */
export interface CloudService {
  /** As the main part knows it. */
  readonly id: "gemini" | "openai";
  readonly name: string;
  /** Who gets the texts. */
  readonly maker: string;
  /** Where users get their key. */
  readonly keyPage: string;
}

export const CLOUD_SERVICES: readonly CloudService[] = [
  {
    ...{ id: "gemini", name: "Google Gemini", maker: "Google" },
    keyPage: "https://aistudio.google.com/apikey",
  },
  { id: "openai", name: "OpenAI", maker: "OpenAI", keyPage: "https://platform.openai.com/api-keys" },
];

/** Nothing for a model on this computer. */
export const findCloudService = (provider: string | undefined): CloudService | undefined =>
  CLOUD_SERVICES.find(({ id }) => id === provider);
