/*
 * Takes an export part by part and yields its notes once their attachments are on disk. Parsing is
 * synchronous: `read` pushes a part through `ExportXml` into `EnexElements`, whose callbacks hand
 * bytes to the writer and queue a promise for each finished note. The promises are then awaited in
 * the order of the notes. Call `read` for each part in order, then `end`, or `stop` to give up.
 */
import { messageOf } from "../../../../../libs/message-of.ts";
import { type EnexElement, EnexElements } from "./enex-elements.ts";
import type { EnexExportAttributes, EnexNote, EnexResourceRef } from "./enex-note.ts";
import type { SharedErrorCollector } from "./error-collector.ts";
import { E001_MALFORMED_XML } from "./error-definitions.ts";
import { ExportXml } from "./export-xml.ts";
import { createParseError } from "./parse-error.ts";
import type { ParsePoint } from "./parse-position.ts";
import { readEnexNote, readEnexResource, readTitle } from "./read-enex-note.ts";
import type { ExportPart } from "./read-export-parts.ts";
import type { StreamingProgress } from "./streaming-enex-parser.ts";
import { StreamingResourceWriter } from "./streaming-resource-writer.ts";

interface ReadingOptions {
  readonly skipResources: boolean;
  readonly computeHashes: boolean;
  readonly trackPositions: boolean;
}

/** One export while it is read: the attachments that are being written, and the notes that wait for them. */
export class ExportReading {
  noteCount = 0;
  resourceCount = 0;
  /**
   * Set by whoever feeds the parts. Nothing in this class changes it.
   */
  bytesRead = 0;
  readonly #collector: SharedErrorCollector;
  /**
   * Undefined when attachments are skipped. Every call on it then does nothing, and notes come
   * without attachments.
   */
  readonly #writer: StreamingResourceWriter | undefined;
  readonly #elements: EnexElements<Promise<EnexResourceRef | undefined>>;
  readonly #xml: ExportXml;
  #finished: Promise<EnexNote>[] = [];

  constructor(collector: SharedErrorCollector, options: ReadingOptions, resourceDir: string) {
    const { skipResources, computeHashes, trackPositions } = options;
    this.#collector = collector;
    if (!skipResources) {
      this.#writer = new StreamingResourceWriter({ outputDir: resourceDir, computeHashes });
    }
    this.#elements = new EnexElements({
      onPayload: (base64) => this.#writer?.writeBase64Data(base64),
      onResource: (resource) => this.#finishResource(resource),
      onNote: (note, attachments) => {
        // Counted when the note ends in the XML, which is before its attachments are written and
        // before it is yielded.
        this.noteCount += 1;
        this.#finished.push(finishNote(note, attachments));
      },
    });
    this.#xml = new ExportXml(this.#elements, (...error) => this.#reportError(...error), trackPositions);
  }

  get hasTasks(): boolean {
    return this.#elements.hasTasks;
  }

  get exportAttributes(): EnexExportAttributes {
    return this.#elements.exportAttributes;
  }

  /**
   * As a generator it parses nothing until the caller asks for the first note.
   */
  async *read(part: ExportPart): AsyncGenerator<EnexNote> {
    this.#xml.write(part);
    yield* this.#takeFinished();
  }

  async *end(): AsyncGenerator<EnexNote> {
    this.#xml.close();
    yield* this.#takeFinished();
  }

  /** Of an attachment that was being written nothing stays. */
  stop(): void {
    this.#writer?.abort();
  }

  describeProgress(totalBytes: number): StreamingProgress {
    const { note } = this.#elements;
    return {
      bytesRead: this.bytesRead,
      totalBytes,
      percentComplete: Math.round((100 * this.bytesRead) / totalBytes),
      notesProcessed: this.noteCount,
      resourcesWritten: this.resourceCount,
      ...(note && { currentNote: readTitle(note) }),
    };
  }

  async *#takeFinished(): AsyncGenerator<EnexNote> {
    const notes = this.#finished;
    // Emptied before the first await, so that no note is yielded twice.
    this.#finished = [];
    for (const note of notes) yield await note;
  }

  /**
   * Runs without a pause up to the call of `finalize`, while the parser still stands at the end of
   * this attachment. An await before that would let the bytes of the next one reach the writer
   * first. The promise gives undefined if the attachment was skipped or failed.
   */
  async #finishResource(element: EnexElement): Promise<EnexResourceRef | undefined> {
    const { alternateData, ...fields } = readEnexResource(element);
    this.#writer?.setMimeType(fields.mime);
    if (fields.fileName) this.#writer?.setFileName(fields.fileName);
    // Taken before the await: by the time writing fails, the parser may be in another note, and
    // the error would get the wrong title.
    const { note } = this.#elements;
    try {
      const written = await this.#writer?.finalize();
      if (!written) return undefined;
      this.resourceCount += 1;
      const { hash, sha256, filePath, size } = written;
      return { type: "enexResourceRef", data: { ...fields, hash, sha256, filePath, size } };
    } catch (cause) {
      // One failed attachment is reported and left out, and its note still arrives.
      this.#reportError(messageOf(cause), undefined, note, cause);
      return undefined;
    }
  }

  #reportError(message: string, place?: ParsePoint, note = this.#elements.note, cause?: unknown): void {
    this.#collector.error(
      createParseError({
        definition: E001_MALFORMED_XML,
        message,
        ...(place && { position: { start: place, end: place } }),
        ...(note && { noteTitle: readTitle(note) }),
        ...(cause !== undefined && { cause }),
      }),
    );
  }
}

async function finishNote(
  note: EnexElement,
  attachments: readonly Promise<EnexResourceRef | undefined>[],
): Promise<EnexNote> {
  // Keeps the order of the attachments in the export, whichever is written first.
  const written = await Promise.all(attachments);
  return readEnexNote(
    note,
    written.filter((attachment) => attachment !== undefined),
  );
}
