import { KEY_PAGES } from "../settings/tokens/key-pages.ts";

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
  { id: "gemini", name: "Google Gemini", maker: "Google", keyPage: KEY_PAGES.gemini },
  { id: "openai", name: "OpenAI", maker: "OpenAI", keyPage: KEY_PAGES.openai },
];

/** Nothing for a model on this computer. */
export const findCloudService = (provider: string | undefined): CloudService | undefined =>
  CLOUD_SERVICES.find(({ id }) => id === provider);
