import type { OpenAICompatibleProvider } from "@ai-sdk/openai-compatible";

/** A model as the client libraries of all providers offer it. Ours implement it too. */
export type ProviderModel = ReturnType<OpenAICompatibleProvider["chatModel"]>;
export type ModelCallOptions = Parameters<ProviderModel["doGenerate"]>[0];
export type ModelStreamResult = Awaited<ReturnType<ProviderModel["doStream"]>>;
export type ModelStreamPart = ModelStreamResult["stream"] extends ReadableStream<infer Part> ? Part : never;

/** Gives the model of an id. Throws for an id that it doesn't serve. */
export type ModelFactory = (modelId: string) => ProviderModel;
