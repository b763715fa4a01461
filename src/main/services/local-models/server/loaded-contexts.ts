import { type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import { extractContextWindows, extractLoadedContexts, extractRunningContexts } from "./extract-models.ts";
import { fetchPatiently } from "./fetch-patiently.ts";
import {
  authorize,
  getFromServer,
  getOwnList,
  type ServerAccess,
  type ServerAnswer,
} from "./get-from-server.ts";

export interface ServerContexts {
  /** The models that are loaded, in tokens. Older servers don't tell these. */
  readonly loaded: ReadonlyMap<string, number | undefined>;
  /** What the others could be loaded with. */
  readonly largest: ReadonlyMap<string, number>;
}

/** With which Ollama loads a model on most computers, and LM Studio too. */
export const USUAL_CONTEXT_TOKENS = 4096;

// A large model is read from the disk for minutes.
const LOADING_TIMEOUT_MS = 10 * 60_000;

/** Undefined for servers that are neither LM Studio nor Ollama. Throws where nothing answers. */
export async function readServerContexts(server: ServerAccess): Promise<ServerContexts | undefined> {
  const ofLmStudio = await readList(getOwnList("/api/v0/models", server));
  if (Array.isArray(ofLmStudio?.data)) {
    return { loaded: extractLoadedContexts(ofLmStudio), largest: extractContextWindows(ofLmStudio) };
  }
  const ofOllama = await readList(getOwnList("/api/ps", server));
  if (!Array.isArray(ofOllama?.models)) return undefined;
  return { loaded: extractRunningContexts(ofOllama), largest: new Map() };
}

/**
 * How many tokens a model takes now. Servers cut what is longer without a word, and know the number of loaded models only:
 * another one is asked for a word first, which loads it. Undefined where the server doesn't tell. Throws where nothing
 * answers.
 */
export async function readLoadedContext(
  modelId: string,
  server: ServerAccess,
  signal?: AbortSignal,
): Promise<number | undefined> {
  let contexts = await readServerContexts(server);
  if (!contexts) {
    const listed = await readList(getFromServer(`${server.baseUrl}/models`, server));
    return extractContextWindows(listed).get(modelId);
  }
  // Asked for a word between two questions, a model would forget what it has read for the first.
  if (!contexts.loaded.has(modelId)) {
    await haveModelLoaded(modelId, server, signal);
    contexts = await readServerContexts(server).catch(() => undefined);
  }
  return contexts?.loaded.get(modelId) ?? USUAL_CONTEXT_TOKENS;
}

async function readList(request: Promise<ServerAnswer>): Promise<PlainRecord | undefined> {
  const { ok, text } = await request;
  return ok ? parseRecord(text) : undefined;
}

/** Where that fails, the question itself fails, too, and tells why. */
async function haveModelLoaded(
  modelId: string,
  { baseUrl, apiKey }: ServerAccess,
  signal?: AbortSignal,
): Promise<void> {
  const timeout = AbortSignal.timeout(LOADING_TIMEOUT_MS);
  const body = { model: modelId, messages: [{ role: "user", content: "Hi" }], max_tokens: 1, stream: false };
  try {
    const response = await fetchPatiently(`${baseUrl}/chat/completions`, {
      method: "POST",
      headers: { "Content-Type": "application/json", ...authorize(apiKey) },
      body: JSON.stringify(body),
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    });
    await response.text();
  } catch {}
}
