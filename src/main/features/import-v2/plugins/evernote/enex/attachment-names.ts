import filenamify from "filenamify";
import { extensionsOf, normalizeMimeType } from "../../../shared/known-file-types.ts";
import { type ResourceType, resolveResourceIdentity } from "../../../shared/resource-identity.ts";

const MAX_NAME_LENGTH = 100;

/** The usual extension of files of this type, without a dot. */
export function getExtension(mimeType: string): string {
  return extensionsOf(normalizeMimeType(mimeType) ?? "")[0] ?? "bin";
}

export function attachmentTypeFromMime(mimeType: string): ResourceType {
  return resolveResourceIdentity({ originalName: "", declaredMimeType: mimeType }).resourceType;
}

/** Makes a name that came with an attachment one that a file can have in any folder. */
export function sanitizeFilename(name: string): string {
  return filenamify(name, { replacement: "_", maxLength: MAX_NAME_LENGTH });
}
