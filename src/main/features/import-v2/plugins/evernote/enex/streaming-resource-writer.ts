import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import { getExtension } from "./attachment-names.ts";
import { createSpoolBuffer, SpooledFile } from "./spooled-file.ts";

const DEFAULT_MIME_TYPE = "application/octet-stream";
const OWNER_ONLY = 0o700;
const HASH_PREFIX_LENGTH = 16;
const MAX_NAMES_PER_PREFIX = 100;

export interface StreamedResourceResult {
  /** MD5 of the bytes. */
  readonly hash: string;
  readonly sha256: string;
  readonly filePath: string;
  readonly size: number;
  readonly fileName?: string;
}

interface StreamingResourceWriterOptions {
  readonly outputDir: string;
  /** When false, each attachment gets random digests, and equal ones are kept twice. */
  readonly computeHashes?: boolean;
}

/** Writes attachments to files while their base64 text is read, and equal ones only once. */
export class StreamingResourceWriter {
  readonly #outputDir: string;
  readonly #computeHashes: boolean;
  readonly #written = new Map<string, StreamedResourceResult>();
  readonly #buffer = createSpoolBuffer();
  #hasFolder = false;
  #current: SpooledFile | undefined;
  #mimeType = DEFAULT_MIME_TYPE;
  #fileName: string | undefined;

  constructor({ outputDir, computeHashes = true }: StreamingResourceWriterOptions) {
    this.#outputDir = outputDir;
    this.#computeHashes = computeHashes;
  }

  get count(): number {
    return this.#written.size;
  }

  setMimeType(mimeType: string): void {
    this.#mimeType = mimeType;
  }

  setFileName(fileName: string): void {
    this.#fileName = fileName;
  }

  writeBase64Data(text: string): void {
    if (!this.#current && text.trim() === "") return;
    this.#current ??= this.#start();
    this.#current.write(text);
  }

  /** Nothing when there were no bytes. What follows may be written while this one is being closed. */
  async finalize(): Promise<StreamedResourceResult | undefined> {
    const file = this.#current;
    const mimeType = this.#mimeType;
    const fileName = this.#fileName;
    this.#forgetCurrent();
    if (!file) return undefined;
    try {
      file.end();
    } catch (error) {
      file.remove();
      throw error;
    }
    const { hash, sha256 } = this.#computeHashes
      ? file.digest()
      : { hash: randomHash(), sha256: randomHash() };
    const earlier = this.#written.get(hash);
    if (earlier) {
      file.remove();
      return earlier;
    }
    const filePath = this.#place(file.path, hash, mimeType);
    const result = { hash, sha256, filePath, size: file.size, ...(fileName && { fileName }) };
    this.#written.set(hash, result);
    return result;
  }

  abort(): void {
    const file = this.#current;
    this.#forgetCurrent();
    file?.remove();
  }

  getWrittenResources(): Map<string, StreamedResourceResult> {
    return new Map(this.#written);
  }

  createManifest() {
    return {
      version: 1,
      outputDir: this.#outputDir,
      resources: [...this.#written.values()].map(({ hash, filePath, size, fileName }) => ({
        hash,
        filePath,
        size,
        fileName,
      })),
      createdAt: new Date().toISOString(),
    };
  }

  #start(): SpooledFile {
    if (!this.#hasFolder) mkdirSync(this.#outputDir, { recursive: true, mode: OWNER_ONLY });
    this.#hasFolder = true;
    return new SpooledFile(join(this.#outputDir, `temp-${randomUUID()}`), this.#computeHashes, this.#buffer);
  }

  #forgetCurrent(): void {
    this.#current = undefined;
    this.#mimeType = DEFAULT_MIME_TYPE;
    this.#fileName = undefined;
  }

  /** In one go, since several attachments can be closed at once. */
  #place(temporaryPath: string, hash: string, mimeType: string): string {
    const prefix = hash.slice(0, HASH_PREFIX_LENGTH);
    const extension = getExtension(mimeType);
    for (let attempt = 0; attempt < MAX_NAMES_PER_PREFIX; attempt += 1) {
      const name = `${prefix}${attempt === 0 ? "" : `-${attempt}`}.${extension}`;
      const path = join(this.#outputDir, name);
      if (existsSync(path)) continue;
      try {
        renameSync(temporaryPath, path);
        return path;
      } catch {
        break;
      }
    }
    return temporaryPath;
  }
}

const randomHash = (): string => randomUUID().replaceAll("-", "");
