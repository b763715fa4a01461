import type { PendingUpload } from "../../../../../../shared/agent/attachment-ref.ts";
import { readFileText } from "../extraction/read-file-text.ts";
import { detectUploadType } from "./pending-upload.ts";

/** How many characters a model would read of a file, before it is sent. */
export async function countUploadText(upload: PendingUpload): Promise<number> {
  const buffer = Buffer.from(upload.data, "base64");
  const { fileName } = upload;
  const mimeType = detectUploadType(upload, buffer);
  return (await readFileText({ buffer, fileName, mimeType, mostBytes: 0 })).length;
}
