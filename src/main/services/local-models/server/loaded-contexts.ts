import { parseRecord } from "../../../../../shared/values.ts";
import { extractContextWindows, extractLoadedContexts, extractRunningContexts } from "./extract-models.ts";
import { fetchPatiently } from "./fetch-patiently.ts";
import { authorize, getOwnList, type ServerAccess } from "./get-from-server.ts";

export interface ServerContexts {
  /** In tokens, of the models that are loaded. */
  readonly loaded: ReadonlyMap<string, number>;
  /** What the others could be loaded with. */
  readonly largest: ReadonlyMap<string, number>;
}

/** With which Ollama loads a model on most computers, and LM Studio too. */
export const USUAL_CONTEXT_TOKENS = 4096;

// A large model is read from the disk for minutes.
const LOADING_TIMEOUT_MS = 10 * 60_000;

/** Undefined for servers that are neither LM Studio nor Ollama, and where nothing answers. */
export async function readServerContexts(server: ServerAccess): Promise<ServerContexts | undefined> {
  const read = async (path: string) => {
    const answer = await getOwnList(path, server).catch(() => undefined);
    return answer?.ok ? parseRecord(answer.text) : undefined;
  };
  const ofLmStudio = await read("/api/v0/models");
  if (Array.isArray(ofLmStudio?.data)) {
    return { loaded: extractLoadedContexts(ofLmStudio), largest: extractContextWindows(ofLmStudio) };
  }
  const ofOllama = await read("/api/ps");
  if (!Array.isArray(ofOllama?.models)) return undefined;
  return { loaded: extractRunningContexts(ofOllama), largest: new Map() };
}

/**
 * How many tokens a model takes now. Servers cut what is longer without a word, and know the number of loaded models only:
 * another one is asked for a word first, which loads it. Undefined where the server doesn't tell such things.
 */
export async function readLoadedContext(modelId: string, server: ServerAccess): Promise<number | undefined> {
  const contexts = await readServerContexts(server);
  if (!contexts) return undefined;
  const known = contexts.loaded.get(modelId);
  if (known !== undefined) return known;
  await haveModelLoaded(modelId, server);
  return (await readServerContexts(server))?.loaded.get(modelId) ?? USUAL_CONTEXT_TOKENS;
}

/** Where that fails, the question itself fails, too, and tells why. */
async function haveModelLoaded(modelId: string, { baseUrl, apiKey }: ServerAccess): Promise<void> {
  const body = { model: modelId, messages: [{ role: "user", content: "Hi" }], max_tokens: 1, stream: false };
  try {
    const response = await fetchPatiently(`${baseUrl}/chat/completions`, {
      method: "POST",
      headers: { "Content-Type": "application/json", ...authorize(apiKey) },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(LOADING_TIMEOUT_MS),
    });
    await response.text();
  } catch {}
}
