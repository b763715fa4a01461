/*
 * Connects the event bus with the event database. Starting opens the database and attaches a
 * router, which passes events to a writer. An error for which the database needs replacement,
 * whether the writer or a caller reports it, starts a change to a new file in the background, and
 * the rows not yet written move to a new writer. Stopping waits for such a change, then detaches
 * and disposes whichever router is in use by then.
 */
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import type { ReplaceableDatabase } from "../../database/replaceable-database.ts";
import type { RedactorRegistry } from "../action-registry/redactor-registry.ts";
import { BackgroundCheckpoints } from "./background-checkpoints.ts";
import { endInterruptedOperations } from "./end-interrupted-operations.ts";
import { EventStoreRouter } from "./event-store-router.ts";
import type { EventStoreRow } from "./event-store-row.ts";
import { EventStoreWriter } from "./event-store-writer.ts";
import type { PersistableEventRegistry } from "./persistable-event-registry.ts";

export interface EventRecorderParts {
  readonly database: ReplaceableDatabase;
  readonly bus: CentralEventBus;
  readonly registry: PersistableEventRegistry;
  readonly redactors: RedactorRegistry;
  /** Called once the start or end of an operation is stored. */
  readonly onPersist: () => void;
}

interface Recording {
  readonly router: EventStoreRouter;
  readonly checkpoints: BackgroundCheckpoints;
  readonly detach: () => void;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.event-store");

/** Stores the registered events of the bus, and goes on in a new file when the old one is found damaged. */
export class EventRecorder {
  readonly #parts: EventRecorderParts;
  #recording: Recording | undefined;
  /**
   * Set while a replacement runs. Further reports of damage are ignored until it is over, so two
   * can't overlap.
   */
  #replacement: Promise<void> | undefined;
  #isStopped = false;

  constructor(parts: EventRecorderParts) {
    this.#parts = parts;
  }

  async start(): Promise<void> {
    const connection = await this.#parts.database.open();
    // No await stands between this and the ending of interrupted operations, so no other task gets
    // a turn to publish a start that would be marked as interrupted.
    this.#recording = this.#record(connection);
    try {
      endInterruptedOperations(connection.raw);
    } catch (error) {
      logger.warn("What was interrupted is still listed as running", { error });
      this.replaceIfDamaged(error);
    }
  }

  /** For an error that was met while reading, too. */
  replaceIfDamaged(error: unknown): void {
    if (this.#replacement || this.#isStopped || !this.#parts.database.needsReplacement(error)) return;
    // A failure is caught here, so the promise doesn't reject and stop can await it without a
    // handler of its own.
    this.#replacement = this.#replace()
      .catch((failure) => logger.error("What happens leaves no history any more", { error: failure }))
      .finally(() => {
        this.#replacement = undefined;
      });
  }

  /** Writes the last events. To be called just before the databases close. */
  async stop(): Promise<void> {
    // Set before the wait, so that neither a late error nor the last write below can begin another
    // replacement.
    this.#isStopped = true;
    await this.#replacement;
    const recording = this.#recording;
    if (!recording) return;
    this.#recording = undefined;
    // Detached before it is disposed, so that the bus brings nothing after the last write.
    recording.detach();
    recording.router.dispose();
    await recording.checkpoints.stop();
  }

  // Until the new file is ready, the old router goes on collecting.
  async #replace(): Promise<void> {
    const recording = this.#recording;
    // The checkpoints work on the old connection, so they end before its file is replaced.
    await recording?.checkpoints.stop();
    const connection = await this.#parts.database.replaceInUse();
    // From here on nothing is awaited: no event can be published between the detaching of the old
    // router and the attaching of the new one.
    recording?.detach();
    this.#recording = this.#record(connection, recording?.router.takeUnwritten());
  }

  #record({ raw }: QueryConnection, unwritten: readonly EventStoreRow[] = []): Recording {
    const { bus, registry, redactors, onPersist } = this.#parts;
    const writer = new EventStoreWriter(raw, redactors, (error) => this.replaceIfDamaged(error));
    // Rows taken over enter the buffer before the new router is attached, and so stay ahead of
    // newer events.
    for (const row of unwritten) writer.buffer(row);
    const checkpoints = new BackgroundCheckpoints(raw);
    const isDatabaseBehind = () => checkpoints.isRunning;
    const router = new EventStoreRouter(writer, registry, { onPersist, isDatabaseBehind });
    return { router, checkpoints, detach: bus.attachRouter(router) };
  }
}
