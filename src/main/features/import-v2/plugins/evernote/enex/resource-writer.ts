import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { ResourceType } from "../../../shared/resource-identity.ts";
import { attachmentTypeFromMime, getExtension, sanitizeFilename } from "./attachment-names.ts";
import type { EnexAttachment, EnexResource, EnexResourceRef } from "./enex-note.ts";
import { placesFor, throwUnlessTaken } from "./without-overwriting.ts";

export interface WrittenResource {
  /** In lower case. */
  readonly md5Hash: string;
  readonly sha256: string;
  readonly tempPath: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly byteSize: number;
  readonly dimensions?: Dimensions;
  readonly guid?: string;
  /** The `source_uid`s of the blocks that show it. */
  readonly referencedBy: Set<string>;
}

interface Dimensions {
  readonly width: number;
  readonly height: number;
}

export interface ResourceInput {
  readonly md5Hash: string;
  readonly base64Data: string;
  readonly mimeType: string;
  readonly originalFilename?: string | undefined;
  readonly dimensions?: Dimensions | undefined;
  readonly guid?: string | undefined;
}

/** An attachment for the import to store. */
export interface AttachmentReference {
  readonly sourcePath: string;
  readonly originalName: string;
  /** The first block that shows it, or "attachment". */
  readonly referencedBy: string;
  readonly attachmentType: ResourceType;
  readonly mimeType: string;
  readonly sizeBytes: number;
  readonly sha256: string;
}

interface ResourceWriterOptions {
  readonly baseDir: string;
  readonly resourceSubdir?: string | undefined;
}

const OWNER_ONLY = 0o600;
const OWNER_ONLY_FOLDER = 0o700;

/** Knows each attachment of an import once, whichever notes show it. */
export class ResourceWriter {
  readonly #resourceSubdir: string;
  readonly #resourceDir: string;
  readonly #resources = new Map<string, WrittenResource>();
  #hasDir = false;

  constructor({ baseDir, resourceSubdir = "_resources" }: ResourceWriterOptions) {
    this.#resourceSubdir = resourceSubdir;
    this.#resourceDir = join(baseDir, resourceSubdir);
  }

  get count(): number {
    return this.#resources.size;
  }

  ensureDir(): void {
    if (this.#hasDir) return;
    mkdirSync(this.#resourceDir, { recursive: true, mode: OWNER_ONLY_FOLDER });
    this.#hasDir = true;
  }

  writeResource(input: ResourceInput): WrittenResource {
    const { md5Hash, mimeType, originalFilename, dimensions, guid } = input;
    const known = this.getResource(md5Hash);
    if (known) return known;
    this.ensureDir();
    const filename = originalFilename
      ? sanitizeFilename(originalFilename)
      : `${md5Hash}.${getExtension(mimeType)}`;
    const bytes = Buffer.from(input.base64Data, "base64");
    return this.#remember({
      md5Hash: md5Hash.toLowerCase(),
      sha256: createHash("sha256").update(bytes).digest("hex"),
      tempPath: this.#write(bytes, filename, md5Hash.toLowerCase()),
      filename,
      mimeType,
      byteSize: bytes.length,
      ...(dimensions && { dimensions }),
      ...(guid && { guid }),
      referencedBy: new Set(),
    });
  }

  writeEnexResource({ data }: EnexResource): WrittenResource {
    return this.writeResource({
      md5Hash: data.hash,
      base64Data: data.data,
      mimeType: data.mime,
      originalFilename: data.fileName,
      dimensions: dimensionsOf(data),
    });
  }

  /** Of an attachment that was written while the export was read. */
  registerStreamingResource({ data }: EnexResourceRef): WrittenResource {
    const { hash, sha256, filePath, fileName, mime, size } = data;
    const dimensions = dimensionsOf(data);
    return (
      this.getResource(hash) ??
      this.#remember({
        md5Hash: hash.toLowerCase(),
        sha256: sha256 || hash.toLowerCase(),
        tempPath: filePath,
        filename: fileName || basename(filePath),
        mimeType: mime,
        byteSize: size,
        ...(dimensions && { dimensions }),
        referencedBy: new Set(),
      })
    );
  }

  processResource(resource: EnexAttachment): WrittenResource {
    return resource.type === "enexResourceRef"
      ? this.registerStreamingResource(resource)
      : this.writeEnexResource(resource);
  }

  addReference(md5Hash: string, blockSourceUid: string): void {
    this.getResource(md5Hash)?.referencedBy.add(blockSourceUid);
  }

  getResource(md5Hash: string): WrittenResource | undefined {
    return this.#resources.get(md5Hash.toLowerCase());
  }

  getAllResources(): Map<string, WrittenResource> {
    return new Map(this.#resources);
  }

  getAttachmentReferences(): AttachmentReference[] {
    return [...this.#resources.values()].map((resource) => {
      const [firstBlock = "attachment"] = resource.referencedBy;
      return {
        sourcePath: resource.tempPath,
        originalName: resource.filename,
        referencedBy: firstBlock,
        attachmentType: attachmentTypeFromMime(resource.mimeType),
        mimeType: resource.mimeType,
        sizeBytes: resource.byteSize,
        sha256: resource.sha256,
      };
    });
  }

  getProcessedDataSource(sourcePath: string): { readonly sourcePath: string; readonly subdirName: string } {
    return { sourcePath, subdirName: this.#resourceSubdir };
  }

  getResourceDir(): string {
    return this.#resourceDir;
  }

  getResourceSubdir(): string {
    return this.#resourceSubdir;
  }

  /** The files stay. */
  reset(): void {
    this.#resources.clear();
    this.#hasDir = false;
  }

  #remember(resource: WrittenResource): WrittenResource {
    this.#resources.set(resource.md5Hash, resource);
    return resource;
  }

  #write(bytes: Buffer, filename: string, md5Hash: string): string {
    const [path, otherPath] = placesFor(this.#resourceDir, filename, md5Hash);
    try {
      writeFileSync(path, bytes, { flag: "wx", mode: OWNER_ONLY });
      return path;
    } catch (error) {
      throwUnlessTaken(error);
    }
    writeFileSync(otherPath, bytes, { mode: OWNER_ONLY });
    return otherPath;
  }
}

function dimensionsOf({ width, height }: Partial<Dimensions>): Dimensions | undefined {
  return width && height ? { width, height } : undefined;
}
