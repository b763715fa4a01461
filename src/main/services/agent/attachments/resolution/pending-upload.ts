import { extname } from "node:path";
import type { AttachmentRef, PendingUpload } from "../../../../../../shared/agent/attachment-ref.ts";
import type { ModelFileCapabilities } from "../../../../../../shared/models/model-info.ts";
import {
  isGenericMimeType,
  isZipPackage,
  normalizeMimeType,
} from "../../../../features/import-v2/shared/known-file-types.ts";
import { readFileSignature } from "../../../../features/import-v2/shared/read-file-signature.ts";
import { detectMimeType } from "../../../../features/import-v2/shared/vocabulary/extension-types.ts";

export type UploadRef = Extract<AttachmentRef, { type: "file" | "image" }>;

const ZIP = "application/zip";
const UNKNOWN = "application/octet-stream";

export function findUpload(ref: UploadRef): PendingUpload | undefined {
  if (ref.type === "file") return ref.pendingUpload;
  return ref.source.type === "pendingUpload" ? ref.source.upload : undefined;
}

/** Its first bytes tell what a file is. Only of an Office document they tell no more than that it is packed. */
export function detectUploadType(
  { fileName, mimeType }: Pick<PendingUpload, "fileName"> & Partial<PendingUpload>,
  bytes: Uint8Array,
): string {
  const detected = readFileSignature(bytes)?.mimeType;
  const claimed = [normalizeMimeType(mimeType), detectMimeType(extname(fileName))]
    .filter((type) => type !== undefined)
    .filter((type) => !isGenericMimeType(type));
  if (detected === ZIP) return claimed.find(isZipPackage) ?? ZIP;
  return detected ?? claimed[0] ?? UNKNOWN;
}

export function acceptsUpload(
  { imageInput, documentInput, supportedMimeTypes }: ModelFileCapabilities,
  type: UploadRef["type"],
  mimeType: string,
): boolean {
  const isPicture = mimeType.startsWith("image/");
  const isAccepted = type === "image" ? imageInput && isPicture : documentInput && !isPicture;
  return isAccepted && supportedMimeTypes.includes(mimeType);
}
