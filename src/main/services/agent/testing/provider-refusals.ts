import type { ModelReply } from "./model-reply.ts";

export interface ProviderRefusal {
  readonly status: number;
  readonly body: object;
}

export type RefusalKind = NonNullable<ModelReply["refusal"]>;

type Refusals = Readonly<Record<RefusalKind, (modelId: string, apiKey: string) => ProviderRefusal>>;

const openai = (status: number, code: string, message: string, type = "invalid_request_error") => ({
  status,
  body: { error: { message, type, param: null, code } },
});
const anthropic = (status: number, type: string, message: string) => ({
  status,
  body: { type: "error", error: { type, message }, request_id: "req_1" },
});
const google = (code: number, status: string, message: string, details: readonly object[] = []) => ({
  status: code,
  body: { error: { code, message, status, details } },
});
const xai = (status: number, code: string, error: string) => ({ status, body: { code, error } });

/** How OpenAI refuses, and with it every server that speaks its language. */
export const OPENAI_REFUSALS: Refusals = {
  "wrong-key": (_model, key) =>
    openai(
      401,
      "invalid_api_key",
      `Incorrect API key provided: ${key}. You can find your API key at https://platform.openai.com/account/api-keys.`,
    ),
  "unknown-model": (model) =>
    openai(404, "model_not_found", `The model \`${model}\` does not exist or you do not have access to it.`),
  "empty-account": () =>
    openai(
      429,
      "insufficient_quota",
      "You exceeded your current quota, please check your plan and billing details.",
      "insufficient_quota",
    ),
  "rate-limit": (model) =>
    openai(429, "rate_limit_exceeded", `Rate limit reached for ${model} on requests per min.`, "requests"),
  "provider-down": () => openai(503, "server_error", "The engine is currently overloaded.", "server_error"),
};

export const ANTHROPIC_REFUSALS: Refusals = {
  "wrong-key": () => anthropic(401, "authentication_error", "invalid x-api-key"),
  "unknown-model": (model) => anthropic(404, "not_found_error", `model: ${model}`),
  "empty-account": () =>
    anthropic(
      400,
      "invalid_request_error",
      "Your credit balance is too low to access the Anthropic API. Please go to Plans & Billing to upgrade or purchase credits.",
    ),
  "rate-limit": () =>
    anthropic(429, "rate_limit_error", "This request would exceed your organization's rate limit."),
  "provider-down": () => anthropic(529, "overloaded_error", "Overloaded"),
};

export const GOOGLE_REFUSALS: Refusals = {
  "wrong-key": () =>
    google(400, "INVALID_ARGUMENT", "API key not valid. Please pass a valid API key.", [
      { "@type": "type.googleapis.com/google.rpc.ErrorInfo", reason: "API_KEY_INVALID" },
    ]),
  "unknown-model": (model) =>
    google(
      404,
      "NOT_FOUND",
      `models/${model} is not found for API version v1beta, or is not supported for generateContent.`,
    ),
  "empty-account": () =>
    google(429, "RESOURCE_EXHAUSTED", "Your prepayment credits are depleted. Please go to AI Studio."),
  "rate-limit": () => google(429, "RESOURCE_EXHAUSTED", "Resource has been exhausted (e.g. check quota)."),
  "provider-down": () => google(503, "UNAVAILABLE", "The model is overloaded. Please try again later."),
};

export const XAI_REFUSALS: Refusals = {
  "wrong-key": (_model, key) =>
    xai(
      400,
      "Client specified an invalid argument",
      `Incorrect API key provided: ${key}. You can obtain an API key from https://console.x.ai.`,
    ),
  "unknown-model": (model) =>
    xai(
      404,
      "Some requested entity was not found",
      `The model ${model} does not exist or your team does not have access to it.`,
    ),
  "empty-account": () =>
    xai(
      403,
      "The caller does not have permission to execute the specified operation",
      "Your team has either used all available credits or reached its monthly spending limit.",
    ),
  "rate-limit": () =>
    xai(429, "Some resource has been exhausted", "Too many requests. Please slow down: rate limit reached."),
  "provider-down": () => xai(503, "The service is currently unavailable", "Service temporarily unavailable."),
};
