/*
 * Turns an input into a validated receipt, saves it and then announces the event that fits its
 * type. Any failure on the way is wrapped in one error, and the caller's failure policy decides
 * whether that is thrown or returned.
 */
import type { z } from "zod";
import { AgentRunEventType } from "../../../../../../shared/agent/agent-run-event-type.ts";
import { type AttachmentEventBus, announceAttachment } from "./announce-attachment.ts";
import { type AttachmentReceipt, AttachmentReceiptSchema } from "./attachment-receipt.ts";
import type { AttachmentReceiptStore } from "./attachment-receipt-store.ts";

/** Where nothing may go on without its receipt, the first holds. */
export type AttachmentReceiptFailurePolicy = "agent-pre-commit" | "best-effort";

export type NewAttachmentReceipt = Readonly<Omit<z.input<typeof AttachmentReceiptSchema>, "redaction">>;

export type PersistedReceipt =
  | { readonly ok: true; readonly receipt: AttachmentReceipt }
  | { readonly ok: false; readonly error: AttachmentReceiptPersistenceError };

/**
 * The message is the same for every failure; what went wrong is in the cause.
 */
export class AttachmentReceiptPersistenceError extends Error {
  override readonly name = "AttachmentReceiptPersistenceError";
  readonly failurePolicy: AttachmentReceiptFailurePolicy;

  constructor(failurePolicy: AttachmentReceiptFailurePolicy, cause: unknown) {
    super("Attachment receipt persistence failed", { cause });
    this.failurePolicy = failurePolicy;
  }
}

const REDACTION = { content: "omitted", hostPaths: "omitted", sourceRef: "omitted" };

/**
 * The satisfies clause makes a new event type without an entry here a compile error.
 */
const EVENTS = {
  sent_to_external: AgentRunEventType.ATTACHMENT_SENT,
  refused: AgentRunEventType.ATTACHMENT_REFUSED,
} as const satisfies Record<AttachmentReceipt["eventType"], AgentRunEventType>;

/** Records for good what happened to attachments. */
export class AttachmentReceiptService {
  readonly #store: AttachmentReceiptStore;
  readonly #eventBus: AttachmentEventBus | undefined;

  constructor(store: AttachmentReceiptStore, eventBus?: AttachmentEventBus) {
    this.#store = store;
    this.#eventBus = eventBus;
  }

  /**
   * Callers with "best-effort" must look at ok, as nothing is thrown to them; with
   * "agent-pre-commit" an answer means success.
   */
  async persistReceipt(
    input: NewAttachmentReceipt,
    failurePolicy: AttachmentReceiptFailurePolicy,
  ): Promise<PersistedReceipt> {
    try {
      // The fixed redaction comes last to replace one that slipped in with the input. Invalid
      // input throws here and so ends in the same catch as a failed save.
      const receipt = AttachmentReceiptSchema.parse({ ...input, redaction: REDACTION });
      // Awaited so that a rejection reaches the catch and no event precedes the stored receipt.
      await this.#store.save(receipt);
      announceAttachment(this.#eventBus, EVENTS[receipt.eventType], receipt);
      return { ok: true, receipt };
    } catch (cause) {
      const error = new AttachmentReceiptPersistenceError(failurePolicy, cause);
      if (failurePolicy === "agent-pre-commit") throw error;
      return { ok: false, error };
    }
  }
}
