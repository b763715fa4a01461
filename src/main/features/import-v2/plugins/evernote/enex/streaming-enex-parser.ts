import { randomUUID } from "node:crypto";
import { mkdir, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { EnexExportAttributes, EnexNote } from "./enex-note.ts";
import { ErrorCollector, type SharedErrorCollector } from "./error-collector.ts";
import { E001_MALFORMED_XML, I004_EVERNOTE10_FEATURES_DETECTED } from "./error-definitions.ts";
import { ExportReading } from "./export-reading.ts";
import { createParseError, type ParseError } from "./parse-error.ts";
import { readExportParts } from "./read-export-parts.ts";

export interface StreamingProgress {
  readonly bytesRead: number;
  readonly totalBytes: number;
  readonly percentComplete: number;
  readonly notesProcessed: number;
  readonly resourcesWritten: number;
  /** The title of the note that is being read. */
  readonly currentNote?: string;
}

export interface StreamingParseResult {
  readonly attributes: EnexExportAttributes;
  readonly resourceDir: string;
  readonly errors: ParseError[];
  readonly warnings: ParseError[];
  readonly stats: {
    readonly noteCount: number;
    readonly resourceCount: number;
    readonly bytesProcessed: number;
    readonly durationMs: number;
    readonly hasEvernote10Features: boolean;
  };
}

export interface StreamingEnexParserOptions {
  /** Bytes that are read at once. */
  readonly chunkSize?: number;
  /** Leaves attachments out. */
  readonly skipResources?: boolean;
  /** Of attachments: without them nobody finds the one that a note shows. */
  readonly computeHashes?: boolean;
  /** Removes the attachments when the file can't be read to its end. */
  readonly autoCleanup?: boolean;
  /** Whether errors tell their place. */
  readonly trackPositions?: boolean;
  readonly maxErrors?: number;
  readonly onProgress?: (progress: StreamingProgress) => void;
  /** Where attachments are written. */
  readonly resourceDir?: string;
  readonly errorCollector?: SharedErrorCollector;
}

export const DEFAULT_STREAMING_OPTIONS = {
  chunkSize: 1024 * 1024,
  skipResources: false,
  computeHashes: true,
  autoCleanup: true,
  trackPositions: true,
  maxErrors: 100,
} as const satisfies StreamingEnexParserOptions;

const OWNER_ONLY = 0o700;

/** Gives one note after the other, and at the end what is known of the whole file. */
export type EnexNoteStream = AsyncGenerator<EnexNote, StreamingParseResult, undefined>;

/** Reads exports of any size: it keeps one note at a time, and writes attachments to files. */
export class StreamingEnexParser {
  readonly #options;
  readonly #collector: SharedErrorCollector;
  readonly #resourceDir: string;
  #ownsResourceDir = false;

  constructor(options: StreamingEnexParserOptions = {}) {
    this.#options = { ...DEFAULT_STREAMING_OPTIONS, ...options };
    this.#collector = options.errorCollector ?? new ErrorCollector(this.#options.maxErrors);
    this.#resourceDir = resolve(options.resourceDir ?? join(tmpdir(), `enex-${randomUUID()}`));
  }

  getResourceDir(): string {
    return this.#resourceDir;
  }

  async *parseFile(filePath: string): EnexNoteStream {
    const startedAt = performance.now();
    this.#collector.clear?.();
    const { size } = await stat(filePath);
    const createdDir = await mkdir(this.#resourceDir, { recursive: true, mode: OWNER_ONLY });
    this.#ownsResourceDir ||= createdDir !== undefined;
    const reading = new ExportReading(this.#collector, this.#options, this.#resourceDir);
    try {
      yield* this.#readNotes(filePath, reading, size);
    } catch (cause) {
      const message = messageOf(cause);
      this.#collector.error(createParseError({ definition: E001_MALFORMED_XML, message, cause }));
      if (this.#options.autoCleanup) await this.cleanup();
    } finally {
      reading.stop();
    }
    if (reading.hasTasks) {
      this.#collector.info(createParseError({ definition: I004_EVERNOTE10_FEATURES_DETECTED }));
    }
    return {
      attributes: reading.exportAttributes,
      resourceDir: this.#resourceDir,
      errors: this.#collector.getErrors(),
      warnings: this.#collector.getWarnings(),
      stats: {
        noteCount: reading.noteCount,
        resourceCount: reading.resourceCount,
        bytesProcessed: reading.bytesRead,
        durationMs: Math.round(performance.now() - startedAt),
        hasEvernote10Features: reading.hasTasks,
      },
    };
  }

  async *#readNotes(filePath: string, reading: ExportReading, totalBytes: number): AsyncGenerator<EnexNote> {
    const { chunkSize, onProgress } = this.#options;
    for (const { byteCount, parts } of readExportParts(filePath, chunkSize)) {
      for (const part of parts) yield* reading.read(part);
      reading.bytesRead += byteCount;
      if (byteCount > 0) onProgress?.(reading.describeProgress(totalBytes));
    }
    yield* reading.end();
  }

  /** A folder that was there before stays: it may hold more than attachments. */
  async cleanup(): Promise<void> {
    if (!this.#ownsResourceDir) return;
    await rm(this.#resourceDir, { recursive: true, force: true }).catch(() => {});
  }
}

export function parseEnexStream(filePath: string, options?: StreamingEnexParserOptions): EnexNoteStream {
  return new StreamingEnexParser(options).parseFile(filePath);
}
