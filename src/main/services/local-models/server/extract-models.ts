import { isRecord } from "../../../../../shared/values.ts";

/** The ids in a list of models, as the server gives them. */
export function extractModelIds(body: unknown): string[] {
  return listedModels(body).flatMap((entry) => {
    const id = isRecord(entry) ? entry.id : entry;
    return isFilledText(id) ? [id] : [];
  });
}

/** How many tokens each model takes, where the server tells: what it is loaded with, or else could be. */
export function extractContextWindows(body: unknown): Map<string, number> {
  return new Map(
    listedModels(body).flatMap((entry): [string, number][] => {
      if (!isRecord(entry) || !isFilledText(entry.id)) return [];
      const length = [entry.loaded_context_length, entry.max_context_length].find(isLength);
      return length === undefined ? [] : [[entry.id, length]];
    }),
  );
}

/** The names of the models that Ollama runs elsewhere. Only its own list tells where. */
export function extractRemoteModelIds(body: unknown): string[] {
  const models = isRecord(body) && Array.isArray(body.models) ? body.models : [];
  return models.flatMap((entry: unknown) =>
    isRecord(entry) && isFilledText(entry.remote_host) ? [entry.name, entry.model].filter(isFilledText) : [],
  );
}

function listedModels(body: unknown): readonly unknown[] {
  return isRecord(body) && Array.isArray(body.data) ? body.data : [];
}

function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function isLength(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}
