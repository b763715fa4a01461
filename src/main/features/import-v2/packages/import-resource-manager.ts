import { randomBytes } from "node:crypto";
import { access, constants, copyFile, readFile, rename, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { streamingFileHash } from "../shared/streaming-file-hash.ts";
import { hashFilenameOf } from "./resource-file-name.ts";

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
    if (!(await this.exists(hashFilename))) await this.#copyWhole(sourcePath, hashFilename);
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

  // A copy that was cut short must never pass for the file.
  async #copyWhole(sourcePath: string, hashFilename: string): Promise<void> {
    const draft = join(this.#resourcesDir, `.${hashFilename}.${randomBytes(6).toString("hex")}.tmp`);
    try {
      await copyFile(sourcePath, draft, constants.COPYFILE_FICLONE);
      await rename(draft, join(this.#resourcesDir, hashFilename));
    } catch (error) {
      await rm(draft, { force: true });
      throw error;
    }
  }
}
