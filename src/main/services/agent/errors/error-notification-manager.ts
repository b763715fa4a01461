/*
 * Turns failures of the assistant into notifications, publishes them on the event bus, and puts a
 * question to a person where an answer could mend the failure. A raw error is first described by
 * notifyFromError, which then hands over to notify; a notification that is already written goes to
 * notify directly. From there it is completed, masked, logged, published and, for actionable ones,
 * turned into a request. A set of execution ids, shared by notifyFromError, isNotified and
 * clearExecution, keeps one execution from being announced repeatedly.
 */
import { randomUUID } from "node:crypto";
import {
  ERROR_NOTIFICATION_EVENT,
  type ErrorCategory,
  type ErrorNotification,
  ErrorNotificationType,
  type ErrorRecoveryAction,
  ErrorSeverity,
  type ErrorTechnicalDetails,
  type HITLTemplate,
  type SerializedContext,
} from "../../../../../shared/agent/error-notification.ts";
import { SharedUiChannel } from "../../../../../shared/channels/shared-ui.ts";
import { isRecord, textOf } from "../../../../../shared/values.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { toSendable } from "../../../core/event-bus/sendable.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { maskSecrets } from "../../../libs/mask-secrets.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { classifySeverity, generateTitle, isRetryable } from "./assess-error.ts";
import { readFailure, readUserMessage } from "./failure.ts";

/**
 * The three fields that a template may leave out are required here, so draftRequest has to fill
 * them from the notification.
 */
export interface HITLRequestDraft
  extends Omit<HITLTemplate, "type" | "title" | "description">,
    Required<Pick<HITLTemplate, "type" | "title" | "description">> {
  readonly executionId: string;
  readonly requestedBy: SerializedContext;
  readonly respondTo: SerializedContext;
  readonly metadata?: Readonly<Record<string, unknown>>;
}

/** What it needs of whoever puts questions to the user. */
export interface HITLRequester {
  createRequest(request: HITLRequestDraft): Promise<{ readonly id: string }>;
}

export interface ErrorNotificationParts {
  readonly eventBus: Pick<CentralEventBus, "publish">;
  readonly hitlManager?: HITLRequester | undefined;
  /** Whether an error that needs the user also asks. On unless it is false. */
  readonly autoCreateHITL?: boolean;
}

/** A notification as its author gives it; the rest is filled in. */
export type NewErrorNotification = Omit<ErrorNotification, "id" | "correlationId" | "timestamp"> &
  Partial<Pick<ErrorNotification, "id" | "correlationId" | "timestamp">>;

/**
 * A title or message given here wins over what would be read from the error.
 */
export interface ErrorReport {
  readonly type: ErrorNotificationType;
  readonly category: ErrorCategory;
  readonly contextMetadata?: SerializedContext | undefined;
  readonly executionId?: string | undefined;
  readonly error?: unknown;
  readonly title?: string;
  readonly message?: string;
  readonly recoveryActions?: readonly ErrorRecoveryAction[];
}

/** The window gets no payload of more than 10,000 characters. */
const MAX_DETAIL_CHARS = 2000;

/** Tells the user what went wrong with the assistant, once for each execution, and asks for what only the user has. */
export class ErrorNotificationManager {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.errors.notification");
  readonly #eventBus: Pick<CentralEventBus, "publish">;
  /**
   * Only notifyFromError adds to it. A direct call of notify neither reads nor marks it, so the
   * caller of notify has to prevent repeats. Ids stay until clearExecution removes them.
   */
  readonly #notifiedExecutions = new Set<string>();
  #hitlManager: HITLRequester | undefined;
  #autoCreateHITL: boolean;

  constructor({ eventBus, hitlManager, autoCreateHITL = true }: ErrorNotificationParts) {
    this.#eventBus = eventBus;
    this.#hitlManager = hitlManager;
    this.#autoCreateHITL = autoCreateHITL;
  }

  /**
   * The field is read anew for each notification, so a manager set late serves the errors that
   * come after it.
   */
  setHITLManager(manager: HITLRequester): void {
    this.#hitlManager = manager;
  }

  setAutoCreateHITL(enabled: boolean): void {
    this.#autoCreateHITL = enabled;
  }

  /**
   * True from the moment notifyFromError takes the execution up, even while its question is still
   * being created.
   */
  isNotified(executionId: string): boolean {
    return this.#notifiedExecutions.has(executionId);
  }

  /**
   * After this, the next failure under the same id is announced again. An unknown id changes
   * nothing.
   */
  clearExecution(executionId: string): void {
    this.#notifiedExecutions.delete(executionId);
  }

  /**
   * The event goes out before the question is created, so a slow request doesn't delay it. The id
   * of the request is therefore only in the returned copy, not in what was published.
   */
  async notify(given: NewErrorNotification): Promise<ErrorNotification> {
    // Masking comes before logging and publishing, since both use the result: even the logged
    // title is the masked one.
    const notification = withoutSecrets(complete(given));
    const { type, title, category, severity, contextMetadata } = notification;
    this.#logger.info(`${type} error: ${title}`, {
      category,
      severity,
      actorType: contextMetadata?.actorType,
      actorId: contextMetadata?.actorId,
    });
    this.#publishToEventBus(notification);
    if (type !== ErrorNotificationType.ACTIONABLE || !this.#hitlManager || !this.#autoCreateHITL) {
      return notification;
    }
    // Undefined covers each way of ending without a question, a failed request included, and the
    // notification then goes back unchanged.
    const hitlRequestId = await this.#createHITLRequestForError(notification);
    return hitlRequestId === undefined ? notification : { ...notification, hitlRequestId };
  }

  /** For an execution that the user has heard of, it only gives the record. */
  async notifyFromError(report: ErrorReport): Promise<ErrorNotification> {
    const { executionId } = report;
    // Technical details aren't in it yet. They are added only on the paths that publish, so the
    // record of a repeated failure lacks them.
    const notification = describeError(report);
    if (executionId === undefined) return this.notify(withDetails(notification, report.error));
    // Nothing is logged, published or asked here. The record gets new random ids, so its id
    // doesn't match that of the notification the user saw.
    if (this.isNotified(executionId)) return withoutSecrets(complete(notification));
    // Marked before anything is awaited: two failures of one turn are one notification.
    this.#notifiedExecutions.add(executionId);
    // If masking or publishing throws, the mark is taken back; otherwise the user would never hear
    // of this execution's later failures. A rejected request doesn't get here, because it is
    // caught where it is made.
    try {
      return await this.notify(withDetails(notification, report.error));
    } catch (error) {
      this.clearExecution(executionId);
      throw error;
    }
  }

  #publishToEventBus(notification: ErrorNotification): void {
    const { id, severity, timestamp, correlationId, executionId, title, contextMetadata } = notification;
    // Every severity other than these two goes to the warning channel.
    const isSerious = severity === ErrorSeverity.FATAL || severity === ErrorSeverity.ERROR;
    const rendererChannel = isSerious
      ? SharedUiChannel.NOTIFICATIONS_ERROR
      : SharedUiChannel.NOTIFICATIONS_WARNING;
    const type = ERROR_NOTIFICATION_EVENT;
    this.#logger.debug("Publishing to event bus", { eventId: id, type, rendererChannel, severity, title });
    this.#eventBus.publish({
      id,
      type,
      timestamp,
      category: "ERROR",
      severity,
      correlationId: correlationId || id,
      ...(executionId !== undefined && { executionId }),
      data: notification,
      metadata: { source: "agent", errorNotification: notification, contextMetadata, rendererChannel },
    });
  }

  async #createHITLRequestForError(notification: ErrorNotification): Promise<string | undefined> {
    const { contextMetadata } = notification;
    // The first action with a template decides; templates of later actions are ignored.
    const template = notification.recoveryActions?.find(({ hitlTemplate }) => hitlTemplate)?.hitlTemplate;
    // A failure that no answer can mend is no question.
    if (!template) return undefined;
    if (!this.#hitlManager || !contextMetadata) {
      this.#logger.warn("Cannot create HITL request: missing HITLManager or context");
      return undefined;
    }
    const respondTo = findResponder(contextMetadata);
    if (!respondTo) {
      this.#logger.warn("Agent error missing ownerId, cannot create HITL");
      return undefined;
    }
    // By now the notification is published, so a rejected request is logged and swallowed. Letting
    // it through would make notifyFromError clear its mark, and the next failure would be
    // announced again. The await must stay inside the block for the rejection to be caught.
    try {
      const draft = draftRequest(notification, template, contextMetadata, respondTo);
      const { id: hitlRequestId } = await this.#hitlManager.createRequest(draft);
      this.#logger.info("Created HITL request for error", { hitlRequestId, errorId: notification.id });
      return hitlRequestId;
    } catch (error) {
      this.#logger.error("Failed to create HITL request", { error: messageOf(error) });
      return undefined;
    }
  }
}

/**
 * Empty values count as missing too: an id of "" gets a random one, and a timestamp of 0 becomes
 * the current time.
 */
function complete(given: NewErrorNotification): ErrorNotification {
  return {
    ...given,
    id: given.id || randomUUID(),
    correlationId: given.correlationId || randomUUID(),
    timestamp: given.timestamp || Date.now(),
  };
}

// It goes to the window, into the event store and into the databases of jobs. Providers quote keys in their errors.
function withoutSecrets(notification: ErrorNotification): ErrorNotification {
  // Masking the serialised text reaches strings at any depth. The masked text must still be valid
  // JSON, or the parse throws and nothing is published. The result is a new object, and the given
  // one stays as it was.
  return JSON.parse(maskSecrets(JSON.stringify(toSendable(notification))));
}

function describeError(report: ErrorReport): NewErrorNotification {
  const { type, category, contextMetadata, executionId, error, recoveryActions } = report;
  // Without an error the severity is ERROR, retryable is false, and the message falls back to "An
  // error occurred" unless the report brings its own. Other falsy values, such as 0, count as a
  // given error.
  const isGiven = error !== undefined && error !== null;
  return {
    type,
    category,
    ...(contextMetadata && { contextMetadata }),
    ...(executionId !== undefined && { executionId }),
    ...(recoveryActions && { recoveryActions }),
    severity: isGiven ? classifySeverity(error) : ErrorSeverity.ERROR,
    retryable: isGiven && isRetryable(error),
    title: report.title ?? generateTitle(error, category),
    message:
      report.message ?? readUserMessage(error) ?? ((isGiven && messageOf(error)) || "An error occurred"),
  };
}

function withDetails(notification: NewErrorNotification, error: unknown): NewErrorNotification {
  if (error === undefined || error === null) return notification;
  // A thrown string has no fields, so originalError is all that its details hold. The stack and
  // originalError are cut separately: a stack of 5,000 characters keeps its first 2,000.
  const { code, stack, metadata } = readFailure(error);
  const technicalDetails: ErrorTechnicalDetails = {
    ...(textOf(code) && { code: textOf(code) }),
    ...(textOf(stack) && { stack: textOf(stack).slice(0, MAX_DETAIL_CHARS) }),
    originalError: messageOf(error).slice(0, MAX_DETAIL_CHARS),
    ...(isRecord(metadata) && { metadata }),
  };
  return { ...notification, technicalDetails };
}

/** Agents can't answer: their owners do. */
function findResponder(context: SerializedContext): SerializedContext | undefined {
  // An agent with the ownerId "7" yields the user context "user-7" with the actorId "7". An actor
  // of another type is asked itself, and an agent without an owner yields nobody.
  const { actorType, ownerId } = context;
  if (actorType !== "agent") return context;
  if (!ownerId) return undefined;
  return { contextId: `user-${ownerId}`, actorId: ownerId, actorType: "user", actorName: "Owner" };
}

function draftRequest(
  { id, title, message, executionId = id, requiresConfigChange, technicalDetails }: ErrorNotification,
  template: HITLTemplate,
  requestedBy: SerializedContext,
  respondTo: SerializedContext,
): HITLRequestDraft {
  // The template is spread first so that the fields below it win. Its own title and description
  // are still preferred, with those of the notification as fallback. Without an execution, the
  // notification's id stands in for executionId.
  return {
    ...template,
    executionId,
    requestedBy,
    respondTo,
    title: template.title ?? title,
    description: template.description ?? message,
    // By these the answer's key finds its provider.
    metadata: { errorNotification: { requiresConfigChange, technicalDetails } },
  };
}
