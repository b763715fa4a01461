import { ExportEventType } from "../../../../../shared/channels/export.ts";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import { isRecord, type PlainRecord, recordOf } from "../../../../../shared/values.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";

export type EventSource = Pick<CentralEventBus, "subscribe">;

interface Ends {
  /** Gives what is told of the export's or import's completion. Fails with its own reason. */
  waitFor(id: string): Promise<PlainRecord>;
  stop(): void;
}

const ENDS = [
  ExportEventType.COMPLETED,
  ExportEventType.FAILED,
  ImportV2EventType.OPERATION_COMPLETED,
  ImportV2EventType.OPERATION_FAILED,
  ImportV2EventType.UPDATE_OPERATION_COMPLETED,
  ImportV2EventType.UPDATE_OPERATION_FAILED,
];

/** To be called before the export or import is started: one that fails at once ends before anybody knows its id. */
export function followEnds(eventBus: EventSource): Ends {
  const ends = new Map<unknown, PromiseWithResolvers<PlainRecord>>();
  const endOf = (id: unknown) => {
    const end = ends.get(id) ?? Promise.withResolvers<PlainRecord>();
    ends.set(id, end);
    return end;
  };
  const subscriptions = ENDS.map((eventType) =>
    eventBus.subscribe(eventType, ({ data }) => {
      const end = recordOf(data);
      endOf(end.exportId ?? end.importId).resolve(end);
    }),
  );
  return {
    async waitFor(id) {
      const end = await endOf(id).promise;
      if (!isRecord(end.error)) return end;
      const kind = end.exportId ? "Export" : "Import";
      throw new Error(String(end.error.message || `${kind} operation failed (unknown reason)`));
    },
    stop() {
      for (const unsubscribe of subscriptions) unsubscribe();
    },
  };
}
