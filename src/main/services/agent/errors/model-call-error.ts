import { ErrorCategory, ErrorSeverity } from "../../../../../shared/agent/error-notification.ts";
import { OLLAMA_CLOUD, type ProviderType } from "../../../../../shared/models/model-info.ts";
import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import { isRecord, textOf } from "../../../../../shared/values.ts";
import { SAYS_TOO_LARGE } from "../../../core/errors/http-error.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { CloudProviderType } from "../credentials/provider-credentials.ts";
import { cloneWithOverrides } from "./clone-with-overrides.ts";
import { CREDENTIAL_INVALID_ERRORS } from "./credential-errors.ts";
import { isNonRetryableError, readFailure, readUserMessage } from "./failure.ts";
import { isNoOutputGeneratedError } from "./no-output-failure.ts";
import { hasUnreadableReply, readServiceWords } from "./read-service-words.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.errors.model-call");

export type ModelFailureKind =
  | "wrong-key"
  | "unknown-model"
  | "empty-account"
  | "too-long"
  | "rate-limit"
  | "no-connection"
  | "provider-down"
  /** What only the service itself can tell. */
  | "unclear";

export interface CalledModel {
  readonly providerId: string;
  readonly modelId: string;
}

interface Presentation {
  readonly code: string;
  readonly category: ErrorCategory;
  /** Whether the same request can succeed later without anybody's doing. */
  readonly retryable: boolean;
  readonly title: string;
  readonly explain: (provider: string, modelId: string, said: string) => string;
}

export const PROVIDER_LABELS: Readonly<Partial<Record<string, string>>> = {
  openai: "OpenAI",
  google: "Google",
  anthropic: "Anthropic",
  xai: "xAI",
  "local-server": "The local model server",
  "ollama-cloud": "Ollama’s cloud",
  "local-gemma": "The local model",
} satisfies Record<ProviderType, string>;

/** In place of a provider, for models that only programs outside can ask. */
export const OUTSIDE = "external";

/** What brings a model back. For those on the internet it is their key. */
const WAYS_BACK: Readonly<Partial<Record<string, string>>> = {
  "local-server": "Start its server",
  "ollama-cloud": "Start Ollama",
  "local-gemma": "Switch it on in Settings",
  [OUTSIDE]: "Go on in Kestrune’s window",
} satisfies Partial<Record<ProviderType | typeof OUTSIDE, string>>;

const PRESENTATIONS: Readonly<Record<ModelFailureKind, Presentation>> = {
  "wrong-key": {
    code: "MODEL_KEY_REFUSED",
    category: ErrorCategory.AUTH,
    retryable: false,
    title: "API Key Refused",
    explain: (provider) => `${provider} refused the API key. Please update it in Settings.`,
  },
  "unknown-model": {
    code: "MODEL_UNKNOWN",
    category: ErrorCategory.PROVIDER,
    retryable: false,
    title: "Model Not Available",
    explain: (provider, modelId) =>
      `${provider} has no model "${modelId}" for this account. Choose another model and send the request again.`,
  },
  "empty-account": {
    code: "MODEL_ACCOUNT_EMPTY",
    category: ErrorCategory.PROVIDER,
    retryable: false,
    title: "No Credit Left",
    explain: (provider) =>
      `The account at ${provider.replace(/^The/, "the")} has no credit left, or has reached its spending limit. Top it up there, or choose a model of another provider.`,
  },
  "too-long": {
    code: "MODEL_INPUT_TOO_LONG",
    category: ErrorCategory.PROVIDER,
    retryable: false,
    title: "Too Long for This Model",
    explain: (_provider, modelId) =>
      `This is longer than what ${modelId} can take. Choose a model that takes more.`,
  },
  "rate-limit": {
    code: "RATE_LIMIT_EXCEEDED",
    category: ErrorCategory.PROVIDER,
    retryable: true,
    title: "Too Many Requests",
    explain: (provider) => `${provider} takes no more requests for the moment. Try again a little later.`,
  },
  "no-connection": {
    code: "MODEL_NETWORK_UNREACHABLE",
    category: ErrorCategory.NETWORK,
    retryable: true,
    title: "No Connection",
    explain: (provider) => `${provider} could not be reached. Check the internet connection.`,
  },
  "provider-down": {
    code: "SERVICE_UNAVAILABLE",
    category: ErrorCategory.PROVIDER,
    retryable: true,
    title: "Provider Not Available",
    explain: (provider) => `${provider} has trouble answering at the moment. Try again a little later.`,
  },
  unclear: {
    code: "MODEL_REQUEST_FAILED",
    category: ErrorCategory.PROVIDER,
    retryable: true,
    title: "The Model Failed",
    explain: (provider, _modelId, said) =>
      `${provider} ${said ? `reported: “${said}”` : "sent something that Kestrune can’t read"}. Try again, or choose another model.`,
  },
};

/** Providers say these in the answer, often under a status that stands for something else. */
const HINTS: readonly (readonly [ModelFailureKind, RegExp])[] = [
  [
    "empty-account",
    /insufficient_quota|billing_(?:error|hard_limit|not_active)|credit balance is too low|used all available credits|spending limit|credits are depleted/i,
  ],
  [
    "wrong-key",
    /invalid_api_key|api_key_invalid|(?:incorrect|invalid) (?:api|x-api)[- ]key|api key (?:not valid|expired)|authentication_error/i,
  ],
  [
    "too-long",
    /context_length_exceeded|exceed_context_size|exceed.{0,40}\bcontext (?:size|length|window)|input_too_large|maximum (?:context|prompt) length|prompt is too long|input token count.{0,40}exceeds|loaded with context length of only|n_keep\b.{0,40}>=\s*n_ctx/i,
  ],
  ["unknown-model", /model_not_found|\bmodel\b.{0,200}\b(?:not found|does not exist|not_found_error)/i],
  ["rate-limit", /rate_limit|rate limit|resource_exhausted|queue is full|timed out while queued/i],
  ["provider-down", /overloaded_error|aborted due to timeout|timed out while active|stream went idle/i],
];

const STATUSES: ReadonlyMap<number, ModelFailureKind> = new Map([
  [401, "wrong-key"],
  [402, "empty-account"],
  [403, "wrong-key"],
  [404, "unknown-model"],
  [413, "too-long"],
  [429, "rate-limit"],
]);

/** No key would help, and the provider itself says it best. */
const WRONG_COUNTRY =
  /unsupported_country|country, region, or territory not supported|location is not supported/i;

/** Google's words for a project in which Gemini is off. */
const SERVICE_OFF = /has not been used in project|service_disabled/i;

const CONNECTION_LOST =
  /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|EHOSTUNREACH|ENETUNREACH|ETIMEDOUT|EPIPE|UND_ERR_|fetch failed|cannot connect to api|socket hang up/i;

/** What is known of a failure besides its kind. */
export interface FailureDetails {
  /** The service's own words, without keys. */
  readonly said?: string | undefined;
  readonly statusCode?: number | undefined;
  /** Whether the same request can succeed later, where its kind doesn't tell. */
  readonly isRetryable?: boolean | undefined;
}

/**
 * The failure of a model's request: its message says what to do about it. It keeps neither the library's error nor its
 * cause, since those hold the whole request.
 */
export class ModelCallError extends Error {
  override readonly name = "ModelCallError";
  readonly kind: ModelFailureKind;
  readonly code: string;
  readonly category: ErrorCategory;
  readonly severity: ErrorSeverity;
  readonly retryable: boolean;
  readonly title: string;
  readonly userMessage: string;
  readonly providerId: string;
  readonly metadata: { readonly modelId: string; readonly statusCode?: number; readonly said?: string };

  constructor(
    kind: ModelFailureKind,
    { providerId, modelId }: CalledModel,
    { said, statusCode, isRetryable = true }: FailureDetails = {},
  ) {
    const message = explain(kind, { providerId, modelId }, said);
    super(message);
    const { code, category, retryable, title } = PRESENTATIONS[kind];
    this.kind = kind;
    this.code = code;
    this.category = category;
    this.severity = kind === "rate-limit" ? ErrorSeverity.WARNING : ErrorSeverity.ERROR;
    // A server that doesn't answer at all comes back only when somebody starts it.
    const isServerOff = kind === "no-connection" && statusCode === undefined && isOfModelServer(providerId);
    this.retryable = retryable && !isServerOff && (kind !== "unclear" || isRetryable);
    // It takes no key.
    this.title = kind === "wrong-key" && providerId === OLLAMA_CLOUD ? "Not Signed In" : title;
    this.userMessage = message;
    this.providerId = providerId;
    this.metadata = { modelId, ...(statusCode !== undefined && { statusCode }), ...(said && { said }) };
  }
}

/** Whether its models are reached through the user's own server, which may be off. */
export const isOfModelServer = (providerId: unknown): boolean =>
  providerId === "local-server" || providerId === OLLAMA_CLOUD;

/** Of a model that can't be asked, with what would help. */
export function explainModelOutOfReach({ providerId, modelId }: CalledModel): string {
  const name = getStaticModelInfo(modelId)?.displayName ?? modelId;
  const provider = PROVIDER_LABELS[providerId] ?? providerId;
  const wayBack = WAYS_BACK[providerId] ?? `Check the key for ${provider} in Settings`;
  return `${name} can’t be reached. ${wayBack}, or choose another model.`;
}

/**
 * Names what went wrong with a request to a model. Whatever already says what to do comes back as it is, and so does what
 * somebody has stopped. The log doesn't get the service's words where these may quote a text that no log may have.
 */
export function explainModelFailure(
  thrown: unknown,
  model: CalledModel,
  { mayLogWords = true } = {},
): unknown {
  const failure = lastAttemptOf(thrown);
  if (readFailure(failure).name === "AbortError" || isNoOutputGeneratedError(failure)) return thrown;
  if (readUserMessage(failure)) return failure;
  const details = readDetails(failure);
  const kind = classifyModelFailure(failure, model.providerId, details);
  const { said, ...others } = details;
  logger.warn("A model has failed", { kind, ...model, ...others, ...(mayLogWords && { said }) });
  return new ModelCallError(kind, model, details);
}

/** Whether the same request could succeed a little later, without anybody's doing. */
export function canSucceedLater(failure: unknown, providerId: string): boolean {
  return PRESENTATIONS[classifyModelFailure(failure, providerId, readDetails(failure))].retryable;
}

const readDetails = (failure: unknown): FailureDetails => ({
  said: readServiceWords(failure),
  statusCode: statusOf(failure),
  isRetryable: !isNonRetryableError(failure),
});

/** In a conversation, more can be done about one that is too long. */
export function explainInConversation(thrown: unknown): unknown {
  if (!(thrown instanceof ModelCallError) || thrown.kind !== "too-long") return thrown;
  const { providerId, metadata } = thrown;
  const message = `This conversation, with all that was read for it, is longer than what ${metadata.modelId} can take. Sum it up with /compact, begin a new one, or choose a model that takes more.${adviseOnContext(providerId)}`;
  return cloneWithOverrides(thrown, { message, userMessage: message });
}

function classifyModelFailure(
  failure: unknown,
  providerId: string,
  { said, statusCode: status }: FailureDetails,
): ModelFailureKind {
  // What else stands in a reply may be a part of the answer.
  const words = hasUnreadableReply(failure) ? (said ?? "") : wordsOf(failure);
  if (WRONG_COUNTRY.test(words)) return "unclear";
  if (SAYS_TOO_LARGE.test(words)) return "too-long";
  // Model servers have no other status for what is wrong with a model.
  const isOutage =
    status !== undefined && status >= 500 && !(status === 500 && said && isOfModelServer(providerId));
  if (isOutage) return "provider-down";
  const hinted = HINTS.find(([, hint]) => hint.test(words));
  if (hinted) return hinted[0];
  if (status !== undefined && status >= 400) return STATUSES.get(status) ?? "unclear";
  return CONNECTION_LOST.test(words) ? "no-connection" : "unclear";
}

// After several attempts the library wraps what the last one met.
function lastAttemptOf(thrown: unknown): unknown {
  return typeof thrown === "object" && thrown !== null && "lastError" in thrown ? thrown.lastError : thrown;
}

function statusOf(thrown: unknown): number | undefined {
  const status = isRecord(thrown) ? thrown.statusCode : undefined;
  return typeof status === "number" ? status : undefined;
}

/** Everything that the error and its causes say, codes included. */
function wordsOf(thrown: unknown, depth = 0): string {
  if (typeof thrown === "string") return thrown;
  if (!isRecord(thrown) || depth > 4) return "";
  const { message, code, type, responseBody, error, cause } = thrown;
  const own = [message, code, type, responseBody].map(textOf);
  return [...own, wordsOf(error, depth + 1), wordsOf(cause, depth + 1)].filter(Boolean).join("\n");
}

function explain(kind: ModelFailureKind, { providerId, modelId }: CalledModel, said = ""): string {
  if (kind === "wrong-key" && providerId === "google" && SERVICE_OFF.test(said)) {
    return "Google hasn’t switched on Gemini for this key’s project. Make a new key in Google AI Studio, and put it into Settings.";
  }
  if (kind === "wrong-key" && Object.hasOwn(CREDENTIAL_INVALID_ERRORS, providerId)) {
    return new CREDENTIAL_INVALID_ERRORS[providerId as CloudProviderType]().message;
  }
  if (kind === "no-connection" && isOfModelServer(providerId)) {
    return explainModelOutOfReach({ providerId, modelId });
  }
  if (kind === "wrong-key" && providerId === OLLAMA_CLOUD) {
    return "Ollama is not signed in to its cloud. Sign in there, then send the request again.";
  }
  const explanation = PRESENTATIONS[kind].explain(PROVIDER_LABELS[providerId] ?? providerId, modelId, said);
  return kind === "too-long" ? explanation + adviseOnContext(providerId) : explanation;
}

const adviseOnContext = (providerId: string): string =>
  providerId === "local-server" ? " You can also give it a larger context in its server." : "";
