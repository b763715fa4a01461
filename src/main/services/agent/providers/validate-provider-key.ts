import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { errorTypeOf } from "../../../libs/error-type-of.ts";
import type { CloudProviderType } from "../credentials/provider-credentials.ts";

export interface KeyValidationResult {
  readonly status: "valid" | "invalid" | "unknown";
  /** Absent when there was no answer. */
  readonly statusCode?: number;
}

interface KeyCheck {
  readonly label: string;
  readonly endpoint: string;
  readonly path: (apiKey: string) => string;
  readonly request: (apiKey: string) => RequestInit;
  /** Of a refused key. */
  readonly invalid: readonly number[];
  /** Besides every success. */
  readonly alsoValid?: number;
}

const BY_BEARER: Pick<KeyCheck, "endpoint" | "path" | "request" | "invalid"> = {
  endpoint: "/v1/models",
  path: () => "/models",
  request: (apiKey) => ({ headers: { Authorization: `Bearer ${apiKey}` } }),
  invalid: [401, 403],
};

const CHECKS: Readonly<Record<CloudProviderType, KeyCheck>> = {
  openai: { label: "OpenAI", ...BY_BEARER },
  xai: { label: "xAI", ...BY_BEARER },
  google: {
    label: "Google",
    endpoint: "/v1beta/models",
    path: (apiKey) => `/models?key=${encodeURIComponent(apiKey)}`,
    request: () => ({}),
    invalid: [400, 401, 403],
  },
  anthropic: {
    label: "Anthropic",
    endpoint: "/v1/messages",
    path: () => "/messages",
    // The key is looked at before the request, which asks for nothing and so costs nothing.
    request: (apiKey) => ({
      method: "POST",
      headers: { "content-type": "application/json", "x-api-key": apiKey, "anthropic-version": "2023-06-01" },
      body: JSON.stringify({ model: "claude-sonnet-4-6", messages: [] }),
    }),
    invalid: [401, 403],
    alsoValid: 400,
  },
};

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.providers");

/** Asks the provider whether it takes a key. Never fails. */
export async function validateProviderKey(
  type: CloudProviderType,
  apiKey: string,
  baseUrl: string,
): Promise<KeyValidationResult> {
  const { label, endpoint, path, request, invalid, alsoValid } = CHECKS[type];
  logger.debug(`Validating ${label} API key via ${endpoint} endpoint`);
  try {
    const response = await fetch(`${baseUrl}${path(apiKey)}`, request(apiKey));
    await response.body?.cancel();
    const { ok, status: statusCode } = response;
    if (ok || statusCode === alsoValid) return { status: "valid", statusCode };
    return { status: invalid.includes(statusCode) ? "invalid" : "unknown", statusCode };
  } catch (error) {
    // Its message can hold the address, and with it the key.
    logger.warn(`${label} API key validation request failed`, { errorType: errorTypeOf(error) });
    return { status: "unknown" };
  }
}
