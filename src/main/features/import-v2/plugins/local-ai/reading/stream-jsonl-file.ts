import type { PluginContext } from "../../../framework/plugin-context.ts";

/** One line of a log. */
export interface JsonlRecord {
  /** Of the file, from 1. */
  readonly lineNumber: number;
  readonly sourcePath: string;
  readonly value: unknown;
}

/** A line that could not be read. */
export interface JsonlDiagnostic {
  readonly code: "MALFORMED_JSONL";
  readonly lineNumber: number;
  readonly sourcePath: string;
  readonly message: string;
  /** Its beginning. */
  readonly rawLine: string;
}

export interface JsonlOptions {
  /** How the caller calls the file. */
  readonly sourcePath: string;
  readonly maxLineChars?: number;
}

/** A pasted file or picture can take tens of megabytes, all in one line. */
export const DEFAULT_MAX_JSONL_LINE_CHARS = 64 * 1024 * 1024;
export const MAX_DIAGNOSTIC_RAW_LINE_CHARS = 200;
const CHUNK_BYTES = 256 * 1024;

/** The records of a log, which may still be written to. A line that can't be read costs only itself. */
export async function* streamJsonlFile(
  fsApi: Pick<PluginContext["fsApi"], "createReadStream">,
  path: string,
  options: JsonlOptions,
): AsyncGenerator<JsonlRecord | JsonlDiagnostic> {
  const decoder = new TextDecoder();
  const splitter = new LineSplitter(options);
  for await (const chunk of fsApi.createReadStream(path, { highWaterMark: CHUNK_BYTES })) {
    yield* splitter.split(typeof chunk === "string" ? chunk : decoder.decode(chunk, { stream: true }));
  }
  yield* splitter.split(decoder.decode());
  yield* splitter.end();
}

export function parseJsonlLine(
  line: string,
  lineNumber: number,
  options: JsonlOptions,
): JsonlRecord | JsonlDiagnostic {
  const { sourcePath } = options;
  try {
    return { lineNumber, sourcePath, value: JSON.parse(line) };
  } catch (error) {
    return describeFault(line, lineNumber, options, (error as SyntaxError).message);
  }
}

export function oversizedLineDiagnostic(
  line: string,
  lineNumber: number,
  options: JsonlOptions,
  limit: number,
): JsonlDiagnostic {
  const message = `Line exceeds maximum JSONL line length of ${limit} characters`;
  return describeFault(line, lineNumber, options, message);
}

/** Keeps the pieces of an unfinished line apart: joining them at each chunk would take quadratic time. */
class LineSplitter {
  readonly #options: JsonlOptions;
  readonly #limit: number;
  #lineNumber = 1;
  #pieces: string[] = [];
  #length = 0;
  #isDiscarding = false;

  constructor(options: JsonlOptions) {
    this.#options = options;
    this.#limit = options.maxLineChars ?? DEFAULT_MAX_JSONL_LINE_CHARS;
  }

  *split(text: string): Generator<JsonlRecord | JsonlDiagnostic> {
    let start = 0;
    for (let end = text.indexOf("\n"); end !== -1; end = text.indexOf("\n", start)) {
      if (!this.#isDiscarding) {
        this.#pieces.push(text.slice(start, end));
        yield* this.#readLine();
      }
      this.#isDiscarding = false;
      this.#lineNumber += 1;
      start = end + 1;
    }
    if (this.#isDiscarding || start === text.length) return;
    this.#pieces.push(text.slice(start));
    this.#length += text.length - start;
    // The last character may belong to the line's end.
    if (this.#length <= this.#limit + 1) return;
    yield oversizedLineDiagnostic(this.#takeLine(), this.#lineNumber, this.#options, this.#limit);
    this.#isDiscarding = true;
  }

  *end(): Generator<JsonlRecord | JsonlDiagnostic> {
    if (!this.#isDiscarding) yield* this.#readLine();
  }

  *#readLine(): Generator<JsonlRecord | JsonlDiagnostic> {
    const line = this.#takeLine().replace(/\r$/, "");
    if (line.length > this.#limit) {
      yield oversizedLineDiagnostic(line, this.#lineNumber, this.#options, this.#limit);
    } else if (line.trim() !== "") {
      yield parseJsonlLine(line, this.#lineNumber, this.#options);
    }
  }

  #takeLine(): string {
    const line = this.#pieces.join("");
    this.#pieces = [];
    this.#length = 0;
    return line;
  }
}

function describeFault(
  line: string,
  lineNumber: number,
  { sourcePath }: JsonlOptions,
  message: string,
): JsonlDiagnostic {
  const isLong = line.length > MAX_DIAGNOSTIC_RAW_LINE_CHARS;
  const rawLine = isLong ? `${line.slice(0, MAX_DIAGNOSTIC_RAW_LINE_CHARS)}...` : line;
  return { code: "MALFORMED_JSONL", lineNumber, sourcePath, message, rawLine };
}
