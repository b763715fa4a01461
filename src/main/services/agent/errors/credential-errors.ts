/*
 * Defines the errors for a provider that is not set up or whose key is missing or refused, and a
 * table that leads from a provider type to the error for its refused key. Each class fixes its own
 * code and flags and brings a message for the user, so a caller can construct it without
 * arguments. The code, the flags and the default wording are what the functions that assess errors
 * go by.
 */
import type { CloudProviderType } from "../credentials/provider-credentials.ts";

// None of these is fatal: the application starts without a provider and tells the user. Another attempt alone never helps.

export class NoProviderAvailableError extends Error {
  override readonly name = "NoProviderAvailableError";
  readonly code = "NO_PROVIDER_AVAILABLE";
  readonly isFatal = false;
  /**
   * A false here settles isRetryable before it looks at the code or the words, and shouldRetryJob
   * refuses even the first attempt.
   */
  readonly retryable = false;

  constructor(
    message = "No LLM provider configured. Please add an API key for at least one provider (OpenAI, Google, Anthropic, or xAI) in Settings.",
  ) {
    super(message);
  }
}

export class OpenAICredentialMissingError extends Error {
  override readonly name = "OpenAICredentialMissingError";
  readonly code = "OPENAI_CREDENTIAL_MISSING";
  readonly isFatal = false;
  readonly retryable = false;
  /**
   * Tells which provider is concerned. detectErrorCategory reads providerId and not this field, so
   * the category of this error rests on its message.
   */
  readonly providerType = "openai";

  constructor(
    message = "No OpenAI API key found. The default assistant requires an OpenAI API key to function.",
  ) {
    super(message);
  }
}

/**
 * Differs from the missing key by its code: here a key exists but was refused. This class, not the
 * other one, stands in the table below for openai.
 */
export class OpenAICredentialInvalidError extends Error {
  override readonly name = "OpenAICredentialInvalidError";
  readonly code = "OPENAI_CREDENTIAL_INVALID";
  readonly isFatal = false;
  readonly retryable = false;
  readonly providerType = "openai";

  /**
   * Keep "API key" in a message passed instead of this one if the error is to stay in the category
   * auth: the code doesn't contain "auth".
   */
  constructor(message = "Your OpenAI API key is invalid or expired. Please update it in Settings.") {
    super(message);
  }
}

export class GoogleCredentialInvalidError extends Error {
  override readonly name = "GoogleCredentialInvalidError";
  readonly code = "GOOGLE_CREDENTIAL_INVALID";
  readonly isFatal = false;
  readonly retryable = false;
  readonly providerType = "google";

  /**
   * "Gemini" is also a hint for the category provider, but "API key" is found earlier and makes
   * this auth.
   */
  constructor(message = "Your Google (Gemini) API key is invalid or expired. Please update it in Settings.") {
    super(message);
  }
}

export class AnthropicCredentialInvalidError extends Error {
  override readonly name = "AnthropicCredentialInvalidError";
  readonly code = "ANTHROPIC_CREDENTIAL_INVALID";
  readonly isFatal = false;
  readonly retryable = false;
  readonly providerType = "anthropic";

  constructor(message = "Your Anthropic API key is invalid or expired. Please update it in Settings.") {
    super(message);
  }
}

export class XaiCredentialInvalidError extends Error {
  override readonly name = "XaiCredentialInvalidError";
  readonly code = "XAI_CREDENTIAL_INVALID";
  readonly isFatal = false;
  readonly retryable = false;
  readonly providerType = "xai";

  constructor(message = "Your xAI API key is invalid or expired. Please update it in Settings.") {
    super(message);
  }
}

/** The error of a provider that refuses its key. */
export const CREDENTIAL_INVALID_ERRORS: Readonly<
  Record<CloudProviderType, new (message?: string) => Error & { readonly code: string }>
> = {
  openai: OpenAICredentialInvalidError,
  google: GoogleCredentialInvalidError,
  anthropic: AnthropicCredentialInvalidError,
  xai: XaiCredentialInvalidError,
};
