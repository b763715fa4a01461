import { isRecord } from "../../../../shared/values.ts";
import {
  isImportFamilyEventType,
  redactEventSummary,
  redactForEventStore,
} from "../../libs/diagnostic-redaction.ts";
import { isToolEvent, redactToolEvent } from "../event-store/redact-tool-event.ts";
import type { FindRedactingAction } from "../receipts/redact-recorded-call.ts";

/** Gives an event's payload as it may be stored. */
export type PayloadRedactor = (data: unknown) => unknown;

export interface RedactableEvent {
  /** The action that the event belongs to. Most belong to none. */
  readonly actionId?: string;
  readonly eventType: string;
  readonly data: unknown;
}

const isAttachmentEvent = (eventType: string) => /^agent\.(?:external\.)?attachment\./.test(eventType);
const isDiagnosticEvent = (eventType: string) => /^(?:local-utility|agent\.runtime)\./.test(eventType);

// Ids and codes, by which attachments and diagnostics are followed. They say nothing about anybody.
const TELLING_KEYS: ReadonlySet<string> = new Set([
  "actionId",
  "actionInvocationId",
  "actorId",
  "actorType",
  "agentId",
  "architecture",
  "attachmentId",
  "consentId",
  "consentVersion",
  "custodyTier",
  "destination",
  "errorCode",
  "externalRuntimeInstanceId",
  "finishReason",
  "from",
  "grantId",
  "invocationId",
  "modelFamily",
  "modelId",
  "outputParserId",
  "outputShape",
  "priority",
  "projectId",
  "promptFamily",
  "providerKind",
  "reason",
  "receiptId",
  "refusalReason",
  "requestId",
  "runId",
  "runMode",
  "runtimeBackend",
  "scopeReason",
  "scopeStatus",
  "sourceKind",
  "state",
  "surface",
  "taskKind",
  "terminalReason",
  "terminalState",
  "threadId",
  "to",
  "workspaceId",
]);
const CODE = /^[\w.:-]{1,80}$/;

const OMITTED_ATTACHMENT = { redactionFailed: true, redaction: { attachmentPayload: "omitted" } };

/** Takes personal content out of events just before they are stored. */
export class RedactorRegistry {
  readonly #redactors = new Map<string, PayloadRedactor>();
  readonly #findAction: FindRedactingAction;

  constructor(findAction: FindRedactingAction = () => undefined) {
    this.#findAction = findAction;
  }

  get size(): number {
    return this.#redactors.size;
  }

  register(actionId: string, redactor: PayloadRedactor): void {
    this.#redactors.set(actionId, redactor);
  }

  get(actionId: string): PayloadRedactor | undefined {
    return this.#redactors.get(actionId);
  }

  clear(): void {
    this.#redactors.clear();
  }

  /** A redactor that fails leaves the payload as it is: no event is lost over its redaction. */
  applyIfRegistered(actionId: string | undefined, data: unknown): unknown {
    const redactor = actionId === undefined ? undefined : this.#redactors.get(actionId);
    if (!redactor) return data;
    try {
      return redactor(data);
    } catch {
      return data;
    }
  }

  applyForEvent({ actionId, eventType, data }: RedactableEvent): unknown {
    let redacted: unknown;
    try {
      redacted = isToolEvent(eventType)
        ? redactToolEvent(data, this.#findAction)
        : redactByFamily(eventType, data);
    } catch {
      return isAttachmentEvent(eventType) ? OMITTED_ATTACHMENT : data;
    }
    return this.applyIfRegistered(actionId, redacted);
  }

  redactSummaryForEvent(eventType: string | undefined, summary: string): string {
    if (!eventType) return summary;
    // Attachments are summed up under the same rules as imports.
    const ruledAs = isAttachmentEvent(eventType) ? `import.${eventType}` : eventType;
    try {
      return redactEventSummary(ruledAs, summary);
    } catch {
      return summary;
    }
  }
}

function redactByFamily(eventType: string, data: unknown): unknown {
  if (isImportFamilyEventType(eventType)) return redactForEventStore(data);
  if (!isAttachmentEvent(eventType) && !isDiagnosticEvent(eventType)) return data;
  return restoreCodes(redactForEventStore(data), data);
}

function restoreCodes(redacted: unknown, original: unknown): unknown {
  if (!isRecord(redacted) || !isRecord(original) || "__redacted" in redacted) return redacted;
  return Object.fromEntries(
    Object.entries(redacted).map(([key, member]) => {
      const value = original[key];
      const isCode = typeof value === "string" && TELLING_KEYS.has(key) && CODE.test(value);
      return [key, isCode ? value : restoreCodes(member, value)];
    }),
  );
}
