/*
 * Starts imports and listens on the event bus for how they end. A dispatch yields an import id,
 * and that id is what picks the matching event out of those of all imports. Completed and failed
 * events, of first imports and of updates alike, are brought into one result shape, and the first
 * match ends all four subscriptions.
 */
import { z } from "zod";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ImportStarter } from "../../../features/import-v2/orchestration/import-v2-subsystem.ts";

/**
 * A datastore guid can only come with a success and a reason only with a failure. Either may be
 * missing even then.
 */
export interface ImportTerminalResult {
  readonly importId: string;
  readonly success: boolean;
  readonly datastoreGuid?: string;
  readonly reason?: string;
}

type TerminalCallback = (result: ImportTerminalResult) => void;

/** The way to the imports. */
export interface DispatchBoundary {
  dispatch(input: ImportInput): Promise<{ readonly importId: string }>;
  /** Calls back once at most. Returns what ends the waiting. */
  onTerminal(importId: string, callback: TerminalCallback): () => void;
  /**
   * Both steps in one. The promise settles once the import is accepted or refused, not when it
   * ends.
   */
  dispatchAndAwaitTerminal(
    input: ImportInput,
    callback: TerminalCallback,
  ): Promise<{ readonly importId: string }>;
}

interface DispatchBoundaryParts {
  readonly logger?: NamedLogger;
  readonly importStarter: ImportStarter;
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
}

const { OPERATION_COMPLETED, OPERATION_FAILED, UPDATE_OPERATION_COMPLETED, UPDATE_OPERATION_FAILED } =
  ImportV2EventType;
const COMPLETED = [OPERATION_COMPLETED, UPDATE_OPERATION_COMPLETED];
/** One that is cancelled fails, too. */
const FAILED = [OPERATION_FAILED, UPDATE_OPERATION_FAILED];

/**
 * Only the import id is required. A malformed guid or error is read as absent, so that the end
 * itself still gets through.
 */
const EndSchema = z.object({
  importId: z.string(),
  datastoreGuid: z.string().optional().catch(undefined),
  error: z.object({ message: z.string() }).optional().catch(undefined),
});

export function createDispatchBoundary({
  logger = OTelLoggerFactory.getLogger("kestrune.features.source-discovery.dispatch"),
  importStarter,
  eventBus,
}: DispatchBoundaryParts): DispatchBoundary {
  const boundary: DispatchBoundary = {
    async dispatch(input) {
      const { accepted, importId, message } = await importStarter.handleStartImport(input);
      if (!accepted) {
        // A refusal is thrown, so callers have one failure path for it and for a start that
        // rejects. An empty message gets the fallback text.
        throw new Error(`Source discovery dispatch rejected: ${message || "import not accepted"}`);
      }
      logger.info("Source discovery: import dispatched", { importId, datasource: input.datasourceName });
      return { importId };
    },
    onTerminal(importId, callback) {
      const follow = (types: readonly string[], toResult: (end: z.infer<typeof EndSchema>) => object) =>
        types.map((type) =>
          eventBus.subscribe(type, ({ data }) => {
            const end = EndSchema.safeParse(data).data;
            // Also drops data that doesn't fit the schema, since its id is then undefined.
            if (end?.importId !== importId) return;
            // Before the callback, so that no further event can call it again.
            stop();
            // Compares the array itself, not its contents: a copy of COMPLETED passed to follow
            // would report every success as a failure.
            callback({ importId, success: types === COMPLETED, ...toResult(end) });
          }),
        );
      const subscriptions = [
        ...follow(COMPLETED, ({ datastoreGuid }) => (datastoreGuid ? { datastoreGuid } : {})),
        ...follow(FAILED, ({ error }) => (error ? { reason: error.message } : {})),
      ];
      // The handlers above use this before it is declared, which works as long as no event is
      // delivered while they are still being subscribed.
      const stop = () => {
        for (const unsubscribe of subscriptions) unsubscribe();
      };
      return stop;
    },
    async dispatchAndAwaitTerminal(input, callback) {
      const dispatched = await boundary.dispatch(input);
      // The id to listen for is known only now. If the dispatch is refused, nothing is subscribed.
      boundary.onTerminal(dispatched.importId, callback);
      return dispatched;
    },
  };
  return boundary;
}
