import filenamify from "filenamify";
import { extensionsOf, normalizeMimeType } from "../../../shared/known-file-types.ts";
import { type ResourceType, resolveResourceIdentity } from "../../../shared/resource-identity.ts";

/** In UTF-16 units, of which each can take three bytes. Names of files end at 255 bytes. */
const MAX_NAME_LENGTH = 60;

/** The usual extension of files of this type, without a dot. */
export function getExtension(mimeType: string): string {
  return extensionsOf(normalizeMimeType(mimeType) ?? "")[0] ?? "bin";
}

export function attachmentTypeFromMime(mimeType: string): ResourceType {
  return resolveResourceIdentity({ originalName: "", declaredMimeType: mimeType }).resourceType;
}

/** Makes a name that came with an attachment one that a file can have in any folder. */
export function sanitizeFilename(name: string): string {
  return filenamify(name, { replacement: "_", maxLength: MAX_NAME_LENGTH }).slice(0, MAX_NAME_LENGTH);
}
