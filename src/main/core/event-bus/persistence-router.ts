/*
 * Picks out completed streams whose data name a placeholder message, and writes debug records
 * about them. shouldRoute makes the choice from the event's type and payload, while the other
 * methods only log and leave the event as it is. Nothing is stored here, and the logger is all
 * that the methods share.
 */
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import type { BusEvent } from "./bus-event.ts";
import type { EventRouter } from "./event-router.ts";
import { SSEventType } from "./ss-event-type.ts";

/**
 * A view of the event's data that nothing verifies, hence all fields are optional.
 */
interface CompletedStream {
  placeholderMessageId?: string;
  blockId?: string;
  /** The stream's final text. */
  content?: string;
}

const PREVIEW_CHARACTERS = 100;

/** Notes in the log which finished streams still have a stored placeholder message. */
export class PersistenceRouter implements EventRouter {
  readonly routerName = "PersistenceRouter";
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.event-bus.persistence-router");

  shouldRoute(event: BusEvent): boolean {
    // Other types leave before the first log call, so they add no records.
    if (event.type !== SSEventType.STREAM_COMPLETED) return false;
    const stream = completedStream(event);
    this.#logger.debug("[PersistenceRouter] Received stream:completed event", {
      ...presence(stream),
      contentLength: stream.content?.length ?? 0,
      correlationId: event.correlationId,
      executionId: event.executionId,
    });
    // An empty id counts as a missing one.
    if (!stream.placeholderMessageId) return false;
    this.#logger.debug("[PersistenceRouter] Event matched routing criteria, will process", {
      eventType: event.type,
      placeholderMessageId: stream.placeholderMessageId,
      blockId: stream.blockId,
    });
    return true;
  }

  /**
   * Reads the event's ids but not its payload, and doesn't repeat the check of shouldRoute.
   */
  async route({ type: eventType, correlationId, executionId }: BusEvent): Promise<void> {
    this.#logger.debug("[PersistenceRouter] Starting to process event", {
      eventType,
      correlationId,
      executionId,
    });
    this.#logger.debug("[PersistenceRouter] Event processing complete", { eventType, correlationId });
  }

  async handleStreamCompleted(event: BusEvent): Promise<void> {
    const stream = completedStream(event);
    // Logs whether the ids are there instead of their values, and at most the beginning of the
    // text.
    this.#logger.debug("[PersistenceRouter] Processing handleStreamCompleted with data", {
      ...presence(stream),
      contentPreview: preview(stream.content),
    });
  }
}

/**
 * Absent data gives an empty object, which shouldRoute then turns down for its missing placeholder
 * id.
 */
function completedStream({ data }: BusEvent): CompletedStream {
  return (data ?? {}) as CompletedStream;
}

function presence({ placeholderMessageId, blockId, content }: CompletedStream): Record<string, boolean> {
  return {
    hasPlaceholderMessageId: Boolean(placeholderMessageId),
    hasBlockId: Boolean(blockId),
    hasContent: Boolean(content),
  };
}

/**
 * A text of 100 characters is kept whole; one of 101 becomes its first 100 and "...".
 */
function preview(content: string | undefined): string {
  if (!content) return "no content";
  return content.length > PREVIEW_CHARACTERS ? `${content.slice(0, PREVIEW_CHARACTERS)}...` : content;
}
