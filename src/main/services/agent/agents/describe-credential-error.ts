import {
  ErrorCategory,
  ErrorNotificationType,
  ErrorRecoveryActionType,
  ErrorSeverity,
} from "../../../../../shared/agent/error-notification.ts";
import { textOf } from "../../../../../shared/values.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { CloudProviderType } from "../credentials/provider-credentials.ts";
import { CREDENTIAL_INVALID_ERRORS, NoProviderAvailableError } from "../errors/credential-errors.ts";
import type { NewErrorNotification } from "../errors/error-notification-manager.ts";
import { readFailure } from "../errors/failure.ts";

interface KeyTexts {
  readonly label: string;
  /** How the provider's keys begin. */
  readonly placeholder: string;
}

const PROVIDER_KEYS: Readonly<Record<CloudProviderType, KeyTexts>> = {
  openai: { label: "OpenAI", placeholder: "sk-..." },
  google: { label: "Google", placeholder: "AIza..." },
  anthropic: { label: "Anthropic", placeholder: "sk-ant-..." },
  xai: { label: "xAI", placeholder: "xai-..." },
};
const ANY_KEY: KeyTexts = { label: "API", placeholder: "API key" };

const NO_PROVIDER = {
  title: "API Key Required",
  inputTitle: "Enter API Key",
  inputDescription: "Configure an API key for at least one provider (OpenAI, Google, Anthropic, or xAI).",
};

export type CredentialErrorType = "no-provider" | "invalid" | "missing";

export function classifyCredentialError(error: unknown): CredentialErrorType {
  if (error instanceof NoProviderAvailableError) return "no-provider";
  return isInvalidCredentialError(error) ? "invalid" : "missing";
}

export function isInvalidCredentialError(error: unknown): boolean {
  return Object.values(CREDENTIAL_INVALID_ERRORS).some((Kind) => error instanceof Kind);
}

/** Tells the user which key is wanted, and offers to enter it. */
export function describeCredentialError(error: unknown): NewErrorNotification {
  const errorType = classifyCredentialError(error);
  const providerType = errorType === "no-provider" ? "any" : findProviderType(error);
  const { label, placeholder } = PROVIDER_KEYS[providerType as CloudProviderType] ?? ANY_KEY;
  const { title, inputTitle, inputDescription } =
    errorType === "no-provider" ? NO_PROVIDER : describeKey(label, errorType);
  const now = Date.now();
  return {
    id: `credential-error-${now}`,
    type: ErrorNotificationType.ACTIONABLE,
    severity: ErrorSeverity.ERROR,
    category: ErrorCategory.CONFIGURATION,
    title,
    message: messageOf(error),
    retryable: false,
    requiresConfigChange: true,
    timestamp: now,
    technicalDetails: { code: textOf(readFailure(error).code), metadata: { providerType } },
    recoveryActions: [
      {
        id: "open-api-settings",
        label: "Configure API Key",
        type: ErrorRecoveryActionType.CONFIGURE,
        primary: true,
        hitlTemplate: {
          type: "input",
          title: inputTitle,
          description: inputDescription,
          inputData: { label: "API Key", inputType: "password", placeholder },
        },
      },
    ],
  };
}

function describeKey(label: string, errorType: "invalid" | "missing"): typeof NO_PROVIDER {
  return {
    title: `${label} API Key ${errorType === "invalid" ? "Invalid" : "Required"}`,
    inputTitle: `Enter ${label} API Key`,
    inputDescription: `Your API key will be stored securely and used for ${label}.`,
  };
}

function findProviderType(error: unknown): string {
  const { providerType } = Object(error);
  return typeof providerType === "string" ? providerType : "any";
}
