/*
 * Looks up a payload by the sequence number of its event and gives it as bytes or as a parsed
 * record. One statement, prepared in the constructor, serves both ways, since getPayload goes
 * through getBlob. Trouble is logged and not thrown, so a caller can't tell a missing payload from
 * an unreadable one.
 */
import type Database from "better-sqlite3";
import { isRecord, type PlainRecord } from "../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../libs/message-of.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.event-store.blobs");

/** Reads the payloads that were too large for their events. Without one, or in trouble, it gives null. */
export class EventBlobReader {
  /**
   * Stays undefined when preparing fails, and each later lookup then gives null without another
   * warning.
   */
  readonly #select: Database.Statement<[number], Buffer | string | null> | undefined;

  constructor(connection: Database.Database) {
    try {
      this.#select = connection
        .prepare<[number], Buffer | string | null>("SELECT payload FROM event_blobs WHERE event_seq = ?")
        .pluck();
    } catch (error) {
      logger.warn("EventBlobReader: event_blobs table unavailable", { error: messageOf(error) });
    }
  }

  getBlob(eventSeq: number): Buffer | null {
    try {
      const payload = this.#select?.get(eventSeq) ?? null;
      // SQLite may hand back text as well as a blob; text becomes UTF-8 bytes.
      return typeof payload === "string" ? Buffer.from(payload) : payload;
    } catch (error) {
      logger.warn("EventBlobReader: getBlob failed", { eventSeq, error: messageOf(error) });
      return null;
    }
  }

  getPayload(eventSeq: number): PlainRecord | null {
    const blob = this.getBlob(eventSeq);
    if (!blob) return null;
    try {
      const payload: unknown = JSON.parse(blob.toString());
      // Valid JSON that is no record gives null too, but without a warning.
      return isRecord(payload) ? payload : null;
    } catch (error) {
      logger.warn("EventBlobReader: payload parse failed", { eventSeq, error: messageOf(error) });
      return null;
    }
  }
}
