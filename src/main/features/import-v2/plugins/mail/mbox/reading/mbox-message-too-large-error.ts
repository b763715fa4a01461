/**
 * Tells which message outgrew the limit of MboxReader: bytesSeen includes its "From " line and the
 * piece that crossed the limit, so it is above maxMessageBytes, and code identifies the failure.
 */
interface OversizedMessage {
  readonly globalOrdinal: number;
  readonly maxMessageBytes: number;
  readonly bytesSeen: number;
}

export class MboxMessageTooLargeError extends Error {
  override readonly name = "MboxMessageTooLargeError";
  readonly code = "MBOX_MESSAGE_TOO_LARGE";
  readonly globalOrdinal: number;
  readonly maxMessageBytes: number;
  readonly bytesSeen: number;

  constructor({ globalOrdinal, maxMessageBytes, bytesSeen }: OversizedMessage) {
    super(`Mbox message ${globalOrdinal} exceeded ${maxMessageBytes} raw bytes`);
    this.globalOrdinal = globalOrdinal;
    this.maxMessageBytes = maxMessageBytes;
    this.bytesSeen = bytesSeen;
  }
}
