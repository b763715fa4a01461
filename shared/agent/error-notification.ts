/** The bus event that carries an `ErrorNotification`. */
export const ERROR_NOTIFICATION_EVENT = "agent:error:notification";

/** An informational one tells what the assistant handles by itself; an actionable one needs the user. */
export const ErrorNotificationType = { INFORMATIONAL: "informational", ACTIONABLE: "actionable" } as const;
export type ErrorNotificationType = (typeof ErrorNotificationType)[keyof typeof ErrorNotificationType];

export const ErrorSeverity = { INFO: "info", WARNING: "warning", ERROR: "error", FATAL: "fatal" } as const;
export type ErrorSeverity = (typeof ErrorSeverity)[keyof typeof ErrorSeverity];

export const ErrorCategory = {
  NETWORK: "network",
  FILESYSTEM: "filesystem",
  DATABASE: "database",
  AUTH: "auth",
  PROVIDER: "provider",
  VALIDATION: "validation",
  CONFIGURATION: "configuration",
  EXECUTION: "execution",
  AGENT: "agent",
  UNKNOWN: "unknown",
} as const;
export type ErrorCategory = (typeof ErrorCategory)[keyof typeof ErrorCategory];

export const ErrorRecoveryActionType = {
  RETRY: "retry",
  CONFIGURE: "configure",
  AUTHENTICATE: "authenticate",
  DISMISS: "dismiss",
  CANCEL: "cancel",
  CUSTOM: "custom",
} as const;
export type ErrorRecoveryActionType = (typeof ErrorRecoveryActionType)[keyof typeof ErrorRecoveryActionType];

/** Who was acting when something failed. */
export interface SerializedContext {
  readonly contextId: string;
  readonly actorId: string;
  readonly actorType: "user" | "agent" | "app" | "plugin";
  readonly actorName?: string;
  /** The user to whom an agent belongs. */
  readonly ownerId?: string;
  readonly trustLevel?: string;
}

/** The question that a recovery action puts to the user. */
export interface HITLTemplate {
  readonly type: "approval" | "input" | "selection" | "confirmation";
  readonly title?: string;
  readonly description?: string;
  readonly approvalData?: Readonly<Record<string, unknown>>;
  readonly inputData?: Readonly<Record<string, unknown>>;
  readonly selectionData?: Readonly<Record<string, unknown>>;
  readonly confirmationData?: Readonly<Record<string, unknown>>;
}

export interface ErrorRecoveryAction {
  readonly id: string;
  readonly label: string;
  readonly description?: string;
  readonly type: ErrorRecoveryActionType;
  readonly primary?: boolean;
  readonly requiresInput?: boolean;
  readonly hitlTemplate?: HITLTemplate;
}

export interface ErrorTechnicalDetails {
  readonly code?: string;
  readonly stack?: string;
  readonly originalError?: string;
  readonly metadata?: Readonly<Record<string, unknown>>;
}

/** What the user learns of a failure of the assistant. */
export interface ErrorNotification {
  readonly id: string;
  readonly type: ErrorNotificationType;
  readonly severity: ErrorSeverity;
  readonly category: ErrorCategory;
  readonly contextMetadata?: SerializedContext;
  readonly title: string;
  readonly message: string;
  readonly technicalDetails?: ErrorTechnicalDetails;
  readonly retryable: boolean;
  /** Whether a change of the settings would help. */
  readonly requiresConfigChange?: boolean;
  readonly recoveryActions?: readonly ErrorRecoveryAction[];
  /** Milliseconds since the epoch. */
  readonly timestamp: number;
  /** The job that failed. */
  readonly executionId?: string;
  readonly correlationId: string;
  /** The question that the user was asked about it. */
  readonly hitlRequestId?: string;
}
