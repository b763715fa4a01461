import { mimeTypeOfExtension } from "../known-file-types.ts";
import { type ResourceType, resolveResourceIdentity } from "../resource-identity.ts";

/** The MIME type of an extension that is given with its dot. */
export function detectMimeType(extension: string): string | undefined {
  return mimeTypeOfExtension(extension.replace(/^\./, "").toLowerCase());
}

/** What kind of file an extension, given with its dot, stands for. */
export function detectResourceType(extension: string): ResourceType {
  return resolveResourceIdentity({ originalName: "", declaredExtension: extension }).resourceType;
}
