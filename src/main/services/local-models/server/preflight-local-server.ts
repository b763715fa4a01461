import { DEFAULT_LOCAL_SERVER_BASE_URL } from "../../../../../shared/models/local-server-state.ts";
import { isRecord, parseRecord } from "../../../../../shared/values.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { sanitizeErrorText } from "../../../libs/sanitize-error-text.ts";
import { extractContextWindows, extractModelIds, extractRemoteModelIds } from "./extract-models.ts";
import { getFromServer, getOwnList, type ServerAccess, type ServerAnswer } from "./get-from-server.ts";
import { readServerContexts, USUAL_CONTEXT_TOKENS } from "./loaded-contexts.ts";

export interface LocalServerPreflightInput extends ServerAccess {
  readonly providerId: string;
  readonly expectedModelId?: string | undefined;
}

export type LocalServerPreflightResult = LocalServerPreflightSuccess | LocalServerPreflightFailure;

interface LocalServerPreflightSuccess {
  readonly ok: true;
  readonly baseUrl: string;
  readonly providerId: string;
  /** Every listed model. */
  readonly models: readonly string[];
  readonly chatModelIds: readonly string[];
  readonly selectedModelId: string;
  /** In tokens, of the models whose window is known. */
  readonly contextWindowsByModelId: ReadonlyMap<string, number>;
  /** Those that run in Ollama's cloud. */
  readonly cloudModelIds: ReadonlySet<string>;
}

interface LocalServerPreflightFailure {
  readonly ok: false;
  readonly baseUrl: string;
  readonly providerId: string;
  readonly error: string;
  /** Of a refused request. */
  readonly status?: number;
  readonly models?: readonly string[];
}

const NO_CHAT =
  /embed|rerank|whisper|(?:^|[/_-])(?:bge|gte|e5|minilm|clip|tts|sdxl|flux|stable-diffusion)(?:[/._-]|$)/i;

/** How Ollama names the models of its cloud, such as "gpt-oss:120b-cloud". */
const CLOUD_TAG = /:(?:[^:]*-)?cloud$/i;

/** Asks a model server what it has, and picks one model. A server that is down or wrong is a result, not an error. */
export async function preflightLocalServer(
  input: LocalServerPreflightInput,
): Promise<LocalServerPreflightResult> {
  const { baseUrl, providerId, expectedModelId } = input;
  const fail = (error: string, details: Pick<LocalServerPreflightFailure, "status" | "models"> = {}) =>
    ({ ok: false, baseUrl, providerId, error, ...details }) as const;

  const url = `${baseUrl}/models`;
  let answer: ServerAnswer;
  try {
    answer = await getFromServer(url, input);
  } catch (error) {
    return fail(`Could not reach local OpenAI-compatible server at ${url}: ${messageOf(error)}`);
  }
  const { status, text } = answer;
  if (!answer.ok) return fail(describeRefusal(status, text), { status });

  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch (error) {
    return fail(`Local server /v1/models returned invalid JSON: ${messageOf(error)}`);
  }
  const models = extractModelIds(body);
  if (models.length === 0) {
    return fail(
      "Local server /v1/models returned no loaded models. Load a model in LM Studio before running the app or live harness.",
      { models },
    );
  }
  const chatModelIds = models.filter((id) => !NO_CHAT.test(id));
  let cloudModelIds: ReadonlySet<string>;
  try {
    cloudModelIds = await findCloudModels(chatModelIds, input);
  } catch (error) {
    return fail(`Could not learn from the server at ${baseUrl} where its models run: ${messageOf(error)}`);
  }
  const selectedModelId =
    expectedModelId ?? chatModelIds.find((id) => !cloudModelIds.has(id)) ?? chatModelIds[0];
  if (chatModelIds.length === 0 || selectedModelId === undefined) {
    return fail(
      "Local server /v1/models returned no chat-like models. Load a chat model in LM Studio before running the app or live harness.",
      { models },
    );
  }
  if (!chatModelIds.includes(selectedModelId)) {
    return fail(
      `Expected local server model "${selectedModelId}" was not returned as a chat-like model by /v1/models. Available models: ${models.join(", ")}.`,
      { models },
    );
  }
  const ownModelIds = chatModelIds.filter((id) => !cloudModelIds.has(id));
  const contextWindowsByModelId = await readContextWindows(body, ownModelIds, input);
  return {
    ok: true,
    baseUrl,
    providerId,
    models,
    chatModelIds,
    selectedModelId,
    contextWindowsByModelId,
    cloudModelIds,
  };
}

function describeRefusal(status: number, text: string): string {
  const detail = readErrorDetail(text);
  return `Local server /v1/models preflight failed with HTTP ${status}${detail && `: ${detail}`}. For LM Studio, use --local-server-base-url=${DEFAULT_LOCAL_SERVER_BASE_URL}.`;
}

function readErrorDetail(text: string): string {
  const body = parseRecord(text);
  const error = isRecord(body?.error) ? body.error.message : (body?.error ?? body?.message);
  return sanitizeErrorText(typeof error === "string" ? error : text)
    .slice(0, 200)
    .replace(/\.$/, "");
}

/** Throws where the server gives no answer at all: a model with another name could be anywhere then. */
async function findCloudModels(
  modelIds: readonly string[],
  input: LocalServerPreflightInput,
): Promise<ReadonlySet<string>> {
  const answer = await getOwnList("/api/tags", input);
  const remoteIds = new Set(answer.ok ? extractRemoteModelIds(parseRecord(answer.text)) : []);
  return new Set(modelIds.filter((id) => remoteIds.has(id) || CLOUD_TAG.test(id)));
}

/** As far as they are known before a model is opened. */
async function readContextWindows(
  body: unknown,
  modelIds: readonly string[],
  input: LocalServerPreflightInput,
): Promise<ReadonlyMap<string, number>> {
  const windows = extractContextWindows(body);
  if (windows.size > 0) return windows;
  const contexts = await readServerContexts(input).catch(() => undefined);
  if (!contexts) return windows;
  const { loaded, largest } = contexts;
  return new Map(modelIds.map((id) => [id, loaded.get(id) ?? largest.get(id) ?? USUAL_CONTEXT_TOKENS]));
}
