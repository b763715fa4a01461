import { createHash } from "node:crypto";
import { mkdir, open } from "node:fs/promises";
import { extname, join } from "node:path";
import { resourceUriOf } from "../../../packages/resource-file-name.ts";
import type { ZipArchive } from "../../../shared/zip-archive.ts";
import { type ImageDimensions, readImageDimensions } from "./image-dimensions.ts";
import { openArchive } from "./read-word-package.ts";
import type { WordMediaPart, WordPackage } from "./word-package.ts";

/** A file of a document, unpacked. */
export interface WordMediaResource {
  readonly partPath: string;
  /** By what the document refers to it. */
  readonly relationshipIds: readonly string[];
  readonly assetUri: string;
  readonly sourcePath: string;
  readonly originalName: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
  readonly sha256: string;
  readonly resourceUri: string;
  readonly mediaPart: WordMediaPart;
  /** Of a picture, where its file tells. */
  readonly dimensions: ImageDimensions | null;
}

export interface WordMediaResources {
  readonly byPartPath: ReadonlyMap<string, WordMediaResource>;
  readonly byRelationshipId: ReadonlyMap<string, WordMediaResource>;
  readonly resources: readonly WordMediaResource[];
}

/** Photos tell their size behind what the camera has to say. */
const MAX_HEAD_BYTES = 512 * 1024;

/** Unpacks the pictures and files of a document into a folder. Those that can't be read are left out. */
export async function extractWordMediaResources(
  { filePath, media, relationships }: WordPackage,
  directory: string,
): Promise<WordMediaResources> {
  const readable = media.filter(({ sizeBytes }) => sizeBytes > 0);
  const resources: WordMediaResource[] = [];
  if (readable.length > 0) {
    await mkdir(directory, { recursive: true });
    const internal = relationships.document.filter(({ isExternal }) => !isExternal);
    const references = Map.groupBy(internal, ({ normalizedTarget }) => normalizedTarget);
    const archive = await openArchive(filePath);
    try {
      for (const mediaPart of readable) {
        const relationshipIds = (references.get(mediaPart.path) ?? []).map(({ id }) => id);
        resources.push(await extractPart(archive, mediaPart, relationshipIds, directory));
      }
    } finally {
      archive.close();
    }
  }
  return {
    byPartPath: new Map(resources.map((resource) => [resource.partPath, resource])),
    byRelationshipId: new Map(
      resources.flatMap((resource) => resource.relationshipIds.map((id) => [id, resource] as const)),
    ),
    resources,
  };
}

export { extractWordMediaResources as extractWordDocumentMediaResources };

async function extractPart(
  archive: ZipArchive,
  mediaPart: WordMediaPart,
  relationshipIds: readonly string[],
  directory: string,
): Promise<WordMediaResource> {
  const { path: partPath, assetUri, originalName, mimeType } = mediaPart;
  const entry = archive.entries.findLast(({ path }) => path === partPath);
  if (!entry) throw new Error(`The document was changed while it was read: "${partPath}" is gone`);
  // Two folders of a document may hold files of one name.
  const name = createHash("sha256").update(partPath).digest("hex").slice(0, 32);
  const sourcePath = join(directory, name + extname(originalName));
  const file = await open(sourcePath, "w", 0o600);
  const hash = createHash("sha256");
  const head: Buffer[] = [];
  let sizeBytes = 0;
  try {
    for await (const chunk of archive.read(entry)) {
      if (sizeBytes < MAX_HEAD_BYTES) head.push(chunk);
      hash.update(chunk);
      sizeBytes += chunk.length;
      await file.writeFile(chunk);
    }
  } finally {
    await file.close();
  }
  const sha256 = hash.digest("hex");
  const dimensions = mimeType.startsWith("image/") ? readImageDimensions(Buffer.concat(head)) : null;
  return {
    partPath,
    relationshipIds,
    assetUri,
    sourcePath,
    originalName,
    mimeType,
    sizeBytes,
    sha256,
    resourceUri: resourceUriOf(sha256, originalName),
    mediaPart,
    dimensions,
  };
}
