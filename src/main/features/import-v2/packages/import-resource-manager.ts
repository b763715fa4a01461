import { access, readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { streamingFileHash } from "../shared/streaming-file-hash.ts";
import { hashFilenameOf } from "./resource-file-name.ts";
import { storeFile } from "./store-file.ts";

const SHA256_LENGTH = 64;

/** Keeps the attachments of an event under the SHA-256 of their bytes, each of them once. */
export class ImportResourceManager {
  readonly #resourcesDir: string;

  constructor(resourcesDir: string) {
    this.#resourcesDir = resourcesDir;
  }

  /** Gives the name under which the file lies now. */
  async storeResource(sourcePath: string, originalName: string, precomputedHash?: string): Promise<string> {
    const hash = precomputedHash ?? (await this.calculateFileHash(sourcePath));
    const hashFilename = hashFilenameOf(hash, originalName);
    await storeFile(sourcePath, join(this.#resourcesDir, hashFilename));
    return hashFilename;
  }

  /** Whether a stored file still has the bytes that its name promises. */
  async verifyIntegrity(resourcePath: string): Promise<boolean> {
    const name = basename(resourcePath);
    const [hash] = name.split(".", 1);
    if (hash?.length !== SHA256_LENGTH) throw new Error(`Invalid hash filename format: ${name}`);
    return (await this.calculateFileHash(resourcePath)) === hash;
  }

  async calculateFileHash(filePath: string): Promise<string> {
    return (await streamingFileHash(filePath)).sha256;
  }

  async readResource(hashFilename: string): Promise<Buffer> {
    return readFile(join(this.#resourcesDir, hashFilename));
  }

  async exists(hashFilename: string): Promise<boolean> {
    return access(join(this.#resourcesDir, hashFilename)).then(
      () => true,
      () => false,
    );
  }
}
