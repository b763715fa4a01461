/*
 * Turns the whole text of an export into a tree of notes in one synchronous pass. sax finds tags
 * and texts, `EnexElements` groups them, and its callbacks build each attachment and then the note
 * around it. Problems in the text go to the collector instead of being thrown, so the result still
 * has the notes that were finished before the damage. An instance can parse one text after
 * another, but its statistics and position are those of the latest.
 */
import { createHash } from "node:crypto";
import { SAXParser } from "sax";
import { EnexElements } from "./enex-elements.ts";
import { createEnexResource, createEnexRoot } from "./enex-nodes.ts";
import type { EnexNote, EnexResource, EnexRoot } from "./enex-note.ts";
import { ErrorCollector, type SharedErrorCollector } from "./error-collector.ts";
import {
  E001_MALFORMED_XML,
  E005_MISSING_ROOT,
  I004_EVERNOTE10_FEATURES_DETECTED,
} from "./error-definitions.ts";
import { createParseError, type ParseError } from "./parse-error.ts";
import type { ParsePosition } from "./parse-position.ts";
import { readEnexNote, readEnexResource } from "./read-enex-note.ts";
import { continueSections } from "./section-ends.ts";
import { StreamingPositionTracker } from "./streaming-position-tracker.ts";

export interface ParseStats {
  /** In UTF-16 units. */
  readonly inputSize: number;
  readonly durationMs: number;
  readonly noteCount: number;
  readonly hasEvernote10Features: boolean;
}

export interface EnexParseResult {
  readonly tree: EnexRoot;
  readonly errors: ParseError[];
  readonly warnings: ParseError[];
  readonly stats: ParseStats;
}

export interface EnexParserOptions {
  /** In UTF-16 units. 0 allows any size. */
  readonly maxFileSize?: number;
  readonly maxErrors?: number;
  readonly trackPositions?: boolean;
  /** Of attachments: without them nobody finds the one that a note shows. */
  readonly computeHashes?: boolean;
  readonly errorCollector?: SharedErrorCollector;
}

const DEFAULT_OPTIONS = {
  maxFileSize: 100 * 1024 * 1024,
  maxErrors: 100,
  trackPositions: true,
  computeHashes: true,
} as const satisfies EnexParserOptions;

/**
 * What `getStats` tells before the first parse, and the base for a text that is refused.
 */
const NO_STATS: ParseStats = { inputSize: 0, durationMs: 0, noteCount: 0, hasEvernote10Features: false };

/**
 * Reads an export with its attachments for whoever has it in memory. The importer takes `StreamingEnexParser`, which
 * reads files of any size.
 */
export class EnexParser {
  readonly #options;
  readonly #collector: SharedErrorCollector;
  readonly #tracker = new StreamingPositionTracker();
  #stats = NO_STATS;

  constructor(options: EnexParserOptions = {}) {
    this.#options = { ...DEFAULT_OPTIONS, ...options };
    // A collector from outside brings its own limit, and `maxErrors` then has no effect.
    this.#collector = options.errorCollector ?? new ErrorCollector(this.#options.maxErrors);
  }

  parse(text: string): EnexParseResult {
    const startedAt = performance.now();
    // Set before the size check, so that a refused text still reports its size, with no notes.
    this.#stats = { ...NO_STATS, inputSize: text.length };
    // A shared collector may have no `clear`. The result then also lists what other parsers found.
    this.#collector.clear?.();
    this.#tracker.reset();
    const { maxFileSize } = this.#options;
    // A text of exactly the maximum passes.
    if (maxFileSize > 0 && text.length > maxFileSize) {
      this.#reportError(`File size ${text.length} exceeds maximum ${maxFileSize}`);
      return this.#toResult(createEnexRoot());
    }
    const notes: EnexNote[] = [];
    const elements = this.#parseInto(notes, text);
    // Known only now, since a task can stand in the last note. It is told once, however many tasks
    // there are.
    if (elements.hasTasks) {
      this.#collector.info(createParseError({ definition: I004_EVERNOTE10_FEATURES_DETECTED }));
    }
    // Malformed XML has severity "error", not "fatal", so a broken text without a finished note
    // can get this warning besides its errors.
    if (notes.length === 0 && !this.#collector.hasFatalErrors()) {
      this.#collector.warning(createParseError({ definition: E005_MISSING_ROOT }));
    }
    this.#stats = {
      inputSize: text.length,
      durationMs: Math.round(performance.now() - startedAt),
      noteCount: notes.length,
      hasEvernote10Features: elements.hasTasks,
    };
    // The statistics must be set by now, because `#toResult` copies them.
    return this.#toResult(createEnexRoot({ ...elements.exportAttributes, children: notes }));
  }

  getPosition(): ParsePosition {
    const point = this.#tracker.current();
    return this.#tracker.range(point, point);
  }

  getStats(): ParseStats {
    return { ...this.#stats };
  }

  /** Nothing when no attachment is to have one, or when there are no bytes. */
  computeResourceHash(base64: string): string {
    // Decoded even if no hash is wanted, though the bytes are used only for one.
    const bytes = Buffer.from(base64, "base64");
    if (!this.#options.computeHashes || bytes.length === 0) return "";
    return createHash("md5").update(bytes).digest("hex");
  }

  #parseInto(notes: EnexNote[], text: string): EnexElements<EnexResource> {
    // Holds the pieces of one attachment at a time, as sax may deliver its text in several.
    let payload: string[] = [];
    const elements = new EnexElements<EnexResource>({
      onPayload: (base64) => payload.push(base64),
      onResource: (resource) => {
        // Line breaks within the base64 must go before the size is taken, because `byteLength`
        // reckons from the number of characters: `aGVsbG8=` has 8, which make 6 bytes, less 1 for
        // the padding, so 5.
        const data = payload.join("").replace(/\s+/g, "");
        // Otherwise the next attachment would begin with the bytes of this one.
        payload = [];
        const size = Buffer.byteLength(data, "base64");
        return createEnexResource({
          hash: this.computeResourceHash(data),
          data,
          size,
          ...readEnexResource(resource),
        });
      },
      onNote: (note, attachments) => notes.push(readEnexNote(note, attachments)),
    });
    try {
      this.#createXml(elements).write(continueSections(text)).close();
    } catch (cause) {
      // Notes already in the list stay there. An error with an empty message, or a thrown value
      // that is no Error, gets the general text.
      this.#reportError((cause instanceof Error && cause.message) || "Unknown parse error", cause);
    }
    return elements;
  }

  #createXml(elements: EnexElements<EnexResource>): SAXParser {
    // Strict mode leaves the case of tag names as written, and `EnexElements` compares them in
    // lower case. With `position` sax adds line and column to its error messages.
    const xml = new SAXParser(true, { position: this.#options.trackPositions, multipleDocuments: true });
    xml.onerror = ({ message }) => {
      this.#reportError(message);
      // sax remembers an error and throws it at the next `write` or `close`. This clears it, so
      // that reading goes on and the error isn't reported twice.
      xml.resume();
    };
    xml.onopentag = ({ name, attributes }) => elements.open(name, attributes);
    xml.onclosetag = () => elements.close();
    xml.ontext = (text) => {
      elements.text(text);
      this.#tracker.advanceWithText(text);
    };
    // Bodies of notes usually stand in CDATA sections, which sax reports apart from other text.
    xml.oncdata = xml.ontext;
    return xml;
  }

  #reportError(message: string, cause?: unknown): void {
    const position = this.getPosition();
    this.#collector.error(
      createParseError({
        definition: E001_MALFORMED_XML,
        message,
        position,
        ...(cause !== undefined && { cause }),
      }),
    );
  }

  #toResult(tree: EnexRoot): EnexParseResult {
    const errors = this.#collector.getErrors();
    const warnings = this.#collector.getWarnings();
    return { tree, errors, warnings, stats: this.getStats() };
  }
}
