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
  return mapLengths(listedModels(body), "id", "loaded_context_length", "max_context_length");
}

/** The models that LM Studio has loaded, with their contexts where it tells them. */
export function extractLoadedContexts(body: unknown): Map<string, number | undefined> {
  const lengths = mapLengths(listedModels(body), "id", "loaded_context_length");
  const isLoaded = (entry: unknown) => isRecord(entry) && entry.state === "loaded";
  const loadedIds = extractModelIds({ data: listedModels(body).filter(isLoaded) });
  return new Map([...loadedIds, ...lengths.keys()].map((id) => [id, lengths.get(id)]));
}

/** The same of Ollama. */
export function extractRunningContexts(body: unknown): Map<string, number | undefined> {
  const lengths = mapLengths(modelsOfOllama(body), "name", "context_length");
  const names = modelsOfOllama(body).flatMap((entry) =>
    isRecord(entry) ? [entry.name].filter(isFilledText) : [],
  );
  return new Map(names.map((name) => [name, lengths.get(name)]));
}

/** The names of the models that Ollama runs elsewhere. Only its own list tells where. */
export function extractRemoteModelIds(body: unknown): string[] {
  return modelsOfOllama(body).flatMap((entry) =>
    isRecord(entry) && isFilledText(entry.remote_host) ? [entry.name, entry.model].filter(isFilledText) : [],
  );
}

/** The first of the fields that has a length counts. */
function mapLengths(
  entries: readonly unknown[],
  name: string,
  ...fields: readonly string[]
): Map<string, number> {
  return new Map(
    entries.flatMap((entry): [string, number][] => {
      const id = isRecord(entry) ? entry[name] : undefined;
      if (!isRecord(entry) || !isFilledText(id)) return [];
      const length = fields.map((field) => entry[field]).find(isLength);
      return length === undefined ? [] : [[id, length]];
    }),
  );
}

function modelsOfOllama(body: unknown): readonly unknown[] {
  return isRecord(body) && Array.isArray(body.models) ? body.models : [];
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
