import { z } from "zod";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";

export type InboxTerminalResult =
  | { readonly success: true; readonly datastoreGuid: string; readonly plugin: string }
  | { readonly success: false; readonly error: string };

const OfImportSchema = z.object({ importId: z.string() });
const CompletedSchema = z.object({ datastoreId: z.string().min(1), datasourceName: z.string() });
const FailedSchema = z.object({ error: z.object({ message: z.string().min(1) }) });

/** A file whose import was cut off goes on in the datastore that this has left, as an update of it. */
const COMPLETED: readonly string[] = [
  ImportV2EventType.OPERATION_COMPLETED,
  ImportV2EventType.UPDATE_OPERATION_COMPLETED,
];
const FAILED: readonly string[] = [
  ImportV2EventType.OPERATION_FAILED,
  ImportV2EventType.UPDATE_OPERATION_FAILED,
];

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.dispatch");

type Callback = (result: InboxTerminalResult) => void;

/** Tells how single imports end. One that is cancelled fails. */
export class InboxCompletionBridge {
  readonly #eventBus: Pick<CentralEventBus, "subscribe">;
  readonly #callbacks = new Map<string, Callback>();
  #subscriptions: readonly (() => void)[] = [];

  constructor(eventBus: Pick<CentralEventBus, "subscribe">) {
    this.#eventBus = eventBus;
  }

  /** Calls back once at most. Returns what ends the waiting. */
  onTerminal(importId: string, callback: Callback): () => void {
    if (this.#callbacks.size === 0) this.#listen();
    this.#callbacks.set(importId, callback);
    return () => this.#forget(importId);
  }

  #listen(): void {
    this.#subscriptions = [...COMPLETED, ...FAILED].map((type) =>
      this.#eventBus.subscribe(type, ({ data }) => this.#hear(type, data)),
    );
  }

  #hear(type: string, data: unknown): void {
    const { importId = "" } = OfImportSchema.safeParse(data).data ?? {};
    const callback = this.#callbacks.get(importId);
    if (!callback) return;
    this.#forget(importId);
    callback(toResult(type, data, importId));
  }

  #forget(importId: string): void {
    if (!this.#callbacks.delete(importId) || this.#callbacks.size > 0) return;
    for (const unsubscribe of this.#subscriptions) unsubscribe();
  }
}

function toResult(channel: string, data: unknown, importId: string): InboxTerminalResult {
  if (FAILED.includes(channel)) {
    return { success: false, error: FailedSchema.safeParse(data).data?.error.message ?? "Import failed" };
  }
  const completed = CompletedSchema.safeParse(data).data;
  if (completed) {
    return { success: true, datastoreGuid: completed.datastoreId, plugin: completed.datasourceName };
  }
  logger.warn('Inbox completion: terminal "completed" event lacked a datastore guid', { channel, importId });
  return { success: false, error: "Import reported completion without a datastore identifier" };
}
