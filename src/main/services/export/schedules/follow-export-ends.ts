import { ExportEventType, ExportOperationEventType } from "../../../../../shared/channels/export.ts";
import { describeMissing } from "../../../../../shared/exports/describe-missing.ts";
import type { ExportCompleted } from "../../../../../shared/exports/export-events.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";

interface ExportEnd {
  readonly exportId: string;
  readonly error?: { readonly message?: string };
}

interface ExportEnds {
  /** Gives what is missing, if anything. Fails with the export's own error, or when it takes too long. */
  waitFor(exportId: string, timeoutMs: number): Promise<string | undefined>;
  stop(): void;
}

/** To be called before the export is started: one that fails at once ends before anybody knows its id. */
export function followExportEnds(eventBus: Pick<CentralEventBus, "subscribe">): ExportEnds {
  const ended = new Map<string, ExportEnd>();
  const shortfalls = new Map<string, string>();
  let onEnd = () => {};
  const subscriptions = Object.values(ExportOperationEventType).map((eventType) =>
    eventBus.subscribe(eventType, ({ data }) => {
      const end = data as ExportEnd;
      ended.set(end.exportId, end);
      onEnd();
    }),
  );
  // It comes before the end itself.
  subscriptions.push(
    eventBus.subscribe(ExportEventType.COMPLETED, ({ data }) => {
      const { exportId, statistics, problems } = data as ExportCompleted;
      const missing = describeMissing(statistics);
      if (missing) shortfalls.set(exportId, [missing, ...problems.slice(0, 1)].join(" "));
    }),
  );
  return {
    async waitFor(exportId, timeoutMs) {
      const end = await new Promise<ExportEnd>((resolve, reject) => {
        const timer = setTimeout(
          () => reject(new Error(`Export ${exportId} timed out after ${timeoutMs}ms`)),
          timeoutMs,
        ).unref();
        onEnd = () => {
          const own = ended.get(exportId);
          if (!own) return;
          clearTimeout(timer);
          resolve(own);
        };
        onEnd();
      });
      if (end.error) throw new Error(end.error.message || "Export operation failed (unknown reason)");
      return shortfalls.get(exportId);
    },
    stop() {
      for (const unsubscribe of subscriptions) unsubscribe();
    },
  };
}
